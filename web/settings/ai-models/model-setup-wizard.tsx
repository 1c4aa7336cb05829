import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import { configurableModelPresets } from '../../../shared/ai-models/model-presets.ts';
import { isSameService } from '../../../shared/ai-models/model-service.ts';
import { cutText } from '../../../shared/text.ts';
import { apiClient } from '../../api/api-client.ts';
import { latestFailure } from '../../api/latest-failure.ts';
import { refreshModels } from '../../api/refresh.ts';
import { isOutcomeUnknown } from '../../api/repeatable-request.ts';
import { ChangedElsewhere } from '../../editing/merge-changes.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { Steps } from '../../ui/steps.tsx';
import { CUSTOM_PRESET, PresetChoice } from './preset-choice.tsx';

const NAME_LIMIT = 80;

/** What the user fills in. The key is never filled from the server. */
interface Entries {
  name: string;
  baseUrl: string;
  model: string;
  apiKey: string;
}

/** A key goes only to the service whose address the user saw beside it: another window may change that. */
const noKey = { apiKey: '', service: '' };

interface ModelSetupWizardProps {
  /** The model to edit; without one a new one is set up. */
  profile?: AiProfile;
  onClose: () => void;
}

/** Adds a model once it has answered, or edits one. */
export function ModelSetupWizard({ profile, onClose }: ModelSetupWizardProps) {
  const [step, setStep] = useState(1);
  const [presetId, setPresetId] = useState(configurableModelPresets[0]?.id ?? CUSTOM_PRESET);
  const [{ apiKey, service }, setKey] = useState(noKey);
  const form = useRecordForm({
    stored: profile,
    fieldsOf: (read: AiProfile | undefined) =>
      read ? fieldsOf(read) : presetFields(configurableModelPresets[0]?.id),
    read: () => readModel(profile),
    async save(fields) {
      // Without a new key the stored one stays.
      const key = apiKey.trim();
      if (key && !isSameService(fields.baseUrl, service)) {
        setKey(noKey);
        throw new ChangedElsewhere();
      }
      return apiClient.editAiProvider(profile?.id ?? '', fields, key);
    },
  });
  const entries = { ...form.data, apiKey };
  const test = useMutation({
    async mutationFn() {
      if (!profile) return testNew(entries);
      // A failed test leaves the changes stored, marked as failed.
      const { apiKey: _, ...credentials } = credentialsOf(entries);
      await form.submitted({ ...credentials, name: nameOf(entries) });
      await apiClient.testAiProvider(profile.id);
      return undefined;
    },
    onSettled: refreshModels,
  });
  const save = useMutation({
    async mutationFn(receipt: string) {
      const known = await apiClient.aiProviders();
      const setup = { ...credentialsOf(entries), name: nameOf(entries), receipt };
      try {
        await apiClient.setupAiProvider(setup);
      } catch (error) {
        const models = isOutcomeUnknown(error) ? await apiClient.aiProviders() : known;
        // Only its answer was lost: tested and saved again it would be a second one.
        const isThere = models.some(
          ({ id, name }) => name === setup.name && known.every((one) => one.id !== id),
        );
        if (!isThere) throw error;
      }
    },
    // What was refused has to pass a new test.
    onError: () => setStep(2),
    async onSettled(_, error) {
      await refreshModels();
      if (!error) onClose();
    },
  });
  const isBusy = test.isPending || save.isPending;
  const error = latestFailure(save, test);

  function choosePreset(id: string) {
    setPresetId(id);
    form.edit(presetFields(id));
    setKey(noKey);
    test.reset();
    save.reset();
  }

  function goOn() {
    if (isBusy) return;
    save.reset();
    if (step === 1) setStep(2);
    else if (step === 2) test.mutate(undefined, { onSuccess: () => setStep(3) });
    else if (test.data) save.mutate(test.data);
    else onClose();
  }

  const steps = [
    {
      name: '填写配置',
      content: (
        <>
          {!profile && <PresetChoice value={presetId} onChange={choosePreset} />}
          <EntryFields
            entries={entries}
            needsKey={!profile?.baseUrl || !isSameService(profile.baseUrl, entries.baseUrl)}
            onChange={({ apiKey: key, ...fields }) => {
              if (key !== undefined) setKey({ apiKey: key, service: entries.baseUrl });
              else if (fields.baseUrl !== undefined) setKey({ apiKey, service: fields.baseUrl });
              form.edit(fields);
            }}
          />
        </>
      ),
    },
    {
      name: '测试连接',
      content: (
        <>
          <p>将向你填写的模型服务发送一条简短测试请求，验证地址、密钥和模型权限。</p>
          {profile && <p className="note">编辑的配置将在测试时保存，默认模型与翻译专用选择保持原样。</p>}
        </>
      ),
    },
    {
      name: '保存',
      content: (
        <>
          <StatusLine tone="good">连接成功，可以使用翻译与 AI 功能。</StatusLine>
          <p className="note">
            {profile
              ? '配置已保存。'
              : '保存为默认模型，供翻译、AI 解释、AI 草稿与文档抽取使用。保留已有收件自动翻译偏好；不会开启自动功能。打字预译和首问草稿均需手动点击，调用可能收费。'}
          </p>
        </>
      ),
    },
  ];

  return (
    <Modal
      title={profile ? '编辑模型' : '配置免费模型'}
      width="large"
      onClose={() => {
        if (!isBusy) onClose();
      }}
      onSubmit={goOn}
      status={
        error ? (
          <AlertLine>{error.message}</AlertLine>
        ) : (
          <span role="status">{`第 ${step} 步，共 ${steps.length} 步`}</span>
        )
      }
      actions={
        <>
          <Button disabled={isBusy} onClick={step === 1 ? onClose : () => setStep(1)}>
            {step === 1 ? '跳过' : '返回修改'}
          </Button>
          <Button
            // Takes the focus at every step, and again after a test that locked it.
            key={`${step}${isBusy}`}
            type="submit"
            kind="primary"
            busy={isBusy}
            autoFocus={step > 1}
          >
            {nextLabel(step, isBusy, profile !== undefined)}
          </Button>
        </>
      }
    >
      <Steps steps={steps} current={step} />
    </Modal>
  );
}

function nextLabel(step: number, isBusy: boolean, isEdit: boolean): string {
  if (step === 1) return '下一步';
  if (step === 2) return isBusy ? '正在连接…' : '测试连接';
  if (isBusy) return '正在保存…';
  return isEdit ? '完成' : '保存并设为默认';
}

interface EntryFieldsProps {
  entries: Entries;
  /** No stored key goes to another service. */
  needsKey: boolean;
  onChange: (changes: Partial<Entries>) => void;
}

function EntryFields({ entries, needsKey, onChange }: EntryFieldsProps) {
  const field = (name: keyof Entries) => ({
    value: entries[name],
    onChange: ({ target }: { target: HTMLInputElement }) => onChange({ [name]: target.value }),
  });
  return (
    <Fields size="wide">
      <Field label="名称（可选）">
        <Input {...field('name')} maxLength={NAME_LIMIT} />
      </Field>
      <Field label="Base URL">
        <Input
          {...field('baseUrl')}
          type="url"
          required
          maxLength={2000}
          placeholder="https://api.example.com/v1"
        />
      </Field>
      <Field label="API Key">
        <Input
          {...field('apiKey')}
          type="password"
          autoComplete="new-password"
          required={needsKey}
          maxLength={4096}
          placeholder={needsKey ? '填写服务商提供的密钥' : '留空保留已有密钥'}
        />
      </Field>
      <Field label="模型名">
        <Input {...field('model')} required maxLength={120} />
      </Field>
    </Fields>
  );
}

function fieldsOf({ name, baseUrl, model }: AiProfile): Omit<Entries, 'apiKey'> {
  return { name, baseUrl: baseUrl ?? '', model };
}

function presetFields(id: string | undefined): Omit<Entries, 'apiKey'> {
  const { name = '', baseUrl = '', model = '' } = configurableModelPresets.find((one) => one.id === id) ?? {};
  return { name, baseUrl, model };
}

function credentialsOf({ baseUrl, model, apiKey }: Entries) {
  return { baseUrl: baseUrl.trim(), model: model.trim(), apiKey: apiKey.trim() };
}

function nameOf({ name, model }: Entries): string {
  return cutText(name.trim() || model.trim(), NAME_LIMIT);
}

/** Gives the receipt with which these very credentials can be saved. */
async function testNew(entries: Entries): Promise<string> {
  return (await apiClient.testAiCredentials(credentialsOf(entries))).receipt;
}

/** As it is stored now: another window may have given it to another service. */
async function readModel(profile: AiProfile | undefined): Promise<AiProfile | undefined> {
  if (!profile) return undefined;
  const stored = (await apiClient.aiProviders()).find(({ id }) => id === profile.id);
  if (!stored) throw new Error('这个模型已在另一处删除');
  return stored;
}
