import { useMutation, useQuery } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { Suspense, useState } from 'react';
import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import type { TranslationPreference } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { useAiProviders, useTranslationPreference } from '../../api/queries.ts';
import { queries } from '../../api/query-table.ts';
import { refreshModels } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { Card, CardBody } from '../../ui/card.tsx';
import { Field, Fields } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Select } from '../../ui/select.tsx';
import { AiEndpointAccessToggle } from './endpoint-access-toggle.tsx';
import styles from './model-management-panel.module.css';
import { useModelReadiness } from './model-readiness.ts';
import { ModelRequiredNotice } from './model-required-notice.tsx';
import { ModelRow } from './model-row.tsx';

const ModelSetupWizard = onDemand(async () => (await import('./model-setup-wizard.tsx')).ModelSetupWizard);

interface Action {
  run: () => Promise<unknown>;
  done: string;
  /** The model whose answer is waited for. */
  testedId?: string;
}

/** The owner's language models, and which of them does what. */
export function ModelManagementPanel() {
  const { providerId: defaultId, add } = useModelReadiness();
  const { data: models = [], error, refetch } = useAiProviders();
  const { data: preference } = useTranslationPreference();
  const { data: reception } = useQuery(queries.reception);
  // It calls a model by itself, too.
  const isReceiving = reception?.settings.enabled === true;
  const [edited, setEdited] = useState<AiProfile>();
  // A test that fails is noted on its model too.
  const action = useMutation({ mutationFn: ({ run }: Action) => run(), onSettled: refreshModels });
  const isBusy = action.isPending;
  const run = (done: string, request: Action['run']) => action.mutate({ run: request, done });
  const test = ({ id }: AiProfile) =>
    action.mutate({ run: () => apiClient.testAiProvider(id), done: '连接成功', testedId: id });

  function remove({ id, name }: AiProfile) {
    if (!confirm(`删除模型“${name}”？已存聊天与单据会保留。`)) return;
    run('模型已删除', () => apiClient.deleteAiProvider(id));
  }

  return (
    <Card
      id="models"
      title="模型管理"
      note="默认模型统一用于翻译、AI 解释、AI 草稿与文档抽取。密钥加密保存在本机。"
      actions={
        <Button kind="primary" onClick={add}>
          <Plus />
          新增模型
        </Button>
      }
    >
      {models.map((model) => (
        <ModelRow
          key={model.id}
          model={model}
          isDefault={model.id === defaultId}
          isTranslating={model.id === (preference?.providerId ?? defaultId)}
          disabled={isBusy}
          isTesting={isBusy && model.id === action.variables.testedId}
          onEdit={() => setEdited(model)}
          onTest={() => test(model)}
          onDelete={() => remove(model)}
        />
      ))}
      <CardBody>
        {error && <LoadError message={error.message} onRetry={refetch} />}
        <ModelRequiredNotice onConfigure={add} />
        <Fields size="wide">
          <Field label="默认模型">
            <Select
              value={defaultId ?? ''}
              disabled={isBusy || models.length === 0}
              onChange={({ target }) => {
                // Read now: the field shows what is stored until the answer is there.
                const id = target.value;
                run('默认模型已更新', () => apiClient.setDefaultAiProvider(id));
              }}
            >
              <option value="" disabled>
                尚未配置
              </option>
              {models.filter(({ kind }) => kind === 'openai').map(modelOption)}
            </Select>
          </Field>
          <div className={styles.outcome}>
            {action.error && <AlertLine>{action.error.message}</AlertLine>}
            {action.isSuccess && <StatusLine tone="good">{action.variables.done}</StatusLine>}
          </div>
        </Fields>
        <div className="stack">
          <p className="note">
            自动范围：仅「自动收件翻译」{isReceiving && '和「AI 接待」'}
            按原设置运行，可在{isReceiving ? '本页' : '翻译设置'}
            关闭。打字预译、首问草稿已改为手动；解释与抽取需点击。保存或切换模型不会开启自动功能，手动调用也可能按服务商计费。
          </p>
          <div>
            <Button
              disabled={isBusy || !preference}
              onClick={() =>
                run(isReceiving ? '已关闭自动收件翻译；AI 接待仍会自动调用模型' : '已切换为仅手动调用', () =>
                  apiClient.updateTranslationPreference({ autoTranslate: false }),
                )
              }
            >
              {isReceiving ? '关闭自动收件翻译' : '仅手动调用（关闭自动收件翻译）'}
            </Button>
          </div>
        </div>
        <TranslationModel
          models={models}
          preference={preference}
          disabled={isBusy}
          onChange={(providerId) =>
            run('翻译选择已保存', () => apiClient.updateTranslationPreference({ providerId }))
          }
        />
      </CardBody>
      <CardBody>
        <AiEndpointAccessToggle />
      </CardBody>
      {edited && (
        <Suspense>
          <ModelSetupWizard
            profile={models.find(({ id }) => id === edited.id) ?? edited}
            onClose={() => setEdited(undefined)}
          />
        </Suspense>
      )}
    </Card>
  );
}

interface TranslationModelProps {
  models: readonly AiProfile[];
  preference: TranslationPreference | undefined;
  disabled: boolean;
  onChange: (providerId: string | null) => void;
}

/** Translation follows the default model, unless it gets one of its own. */
function TranslationModel({ models, preference, disabled, onChange }: TranslationModelProps) {
  const chosenId = preference?.providerId;
  const chosen = models.find(({ id }) => id === chosenId);
  return (
    <Fold
      title="高级：单独指定翻译模型"
      summary={chosenId ? `已单独指定：${chosen?.name ?? '原模型不可用'}` : '跟随默认模型'}
    >
      <Fields size="wide">
        <Field label="翻译使用" hint="仅影响翻译，AI 草稿、解释与文档抽取仍用默认模型。">
          <Select
            value={chosenId ?? ''}
            disabled={disabled || !preference}
            onChange={({ target }) => onChange(target.value || null)}
          >
            <option value="">跟随默认模型</option>
            {chosenId && !chosen && (
              <option value={chosenId} disabled>
                原模型不可用
              </option>
            )}
            {models.map(modelOption)}
          </Select>
        </Field>
      </Fields>
    </Fold>
  );
}

function modelOption({ id, name, model }: AiProfile) {
  return (
    <option key={id} value={id}>
      {name} · {model}
    </option>
  );
}
