import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { type ModelPreset, modelPresets } from '../../shared/ai-models/model-presets.ts';
import { apiClient } from '../api/api-client.ts';
import { refreshModels } from '../api/refresh.ts';
import { Button, ExternalLink } from '../ui/button.tsx';
import { Choices } from '../ui/check.tsx';
import { Field, Fields, Input } from '../ui/field.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { StepForm, type StepProps } from './step-form.tsx';

/** Sets up one of the services that cost nothing to start with. */
export function ModelStep({ onDone, onLater }: StepProps) {
  const [presetId, setPresetId] = useState(modelPresets[0]?.id);
  const [apiKey, setApiKey] = useState('');
  const preset = modelPresets.find(({ id }) => id === presetId);
  // Services replace their models faster than this program is updated.
  const [ownModel, setOwnModel] = useState<string>();
  const { name = '', baseUrl = '' } = preset ?? {};
  const model = ownModel ?? preset?.model ?? '';
  const credentials = { baseUrl, model: model.trim(), apiKey: apiKey.trim() };

  const test = useMutation({ mutationFn: () => apiClient.testAiCredentials(credentials) });
  const save = useMutation({
    mutationFn: (receipt: string) => apiClient.setupAiProvider({ ...credentials, name, receipt }),
    onSuccess: onDone,
    // Also after a failure: without an answer the model may be there all the same.
    onSettled: () => void refreshModels(),
    // What was refused has to pass a new test.
    onError: test.reset,
  });
  const receipt = test.data?.receipt;

  function forgetTest() {
    test.reset();
    save.reset();
  }

  return (
    <StepForm
      title="选一个模型，翻译和 AI 都用它"
      note="只需要填写服务商给你的 API Key。免费额度以服务商最新说明为准。"
      isBusy={test.isPending || save.isPending}
      error={save.error ?? test.error}
      onSubmit={() => {
        save.reset();
        test.mutate();
      }}
      onLater={onLater}
      actions={
        <>
          <Button type="submit" disabled={!credentials.apiKey || !credentials.model} busy={test.isPending}>
            {test.isPending ? '请稍等…' : '测试连接'}
          </Button>
          <Button
            kind="primary"
            disabled={!receipt}
            busy={save.isPending}
            onClick={() => receipt && save.mutate(receipt)}
          >
            设为默认并下一步
          </Button>
        </>
      }
    >
      <Choices
        label="快速选择"
        value={presetId ?? ''}
        onChange={(id) => {
          setPresetId(id);
          setOwnModel(undefined);
          setApiKey('');
          forgetTest();
        }}
        options={modelPresets.map(option)}
      />
      <Fields size="wide">
        <Field label="Base URL">
          <Input readOnly value={baseUrl} />
        </Field>
        <Field label="模型名">
          <Input
            maxLength={120}
            value={model}
            onChange={({ target }) => {
              setOwnModel(target.value);
              forgetTest();
            }}
          />
        </Field>
        <Field label="API Key">
          <Input
            type="password"
            autoComplete="off"
            value={apiKey}
            onChange={({ target }) => {
              setApiKey(target.value);
              forgetTest();
            }}
          />
        </Field>
      </Fields>
      <p className="note">消息会发送给你选择的模型服务商，请确认你能接受。</p>
      {receipt && <StatusLine tone="good">连接通过，可以设为默认模型</StatusLine>}
    </StepForm>
  );
}

function option({ id, name, recommended, quota, register }: ModelPreset) {
  return {
    value: id,
    label: recommended ? `${name}（推荐）` : name,
    note: (
      <>
        {quota}
        <br />
        <ExternalLink href={register}>去注册拿 Key ↗</ExternalLink>
      </>
    ),
  };
}
