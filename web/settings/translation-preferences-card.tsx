import { useMutation } from '@tanstack/react-query';
import { apiClient } from '../api/api-client.ts';
import { useTranslationPreference } from '../api/queries.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { LanguagePicker } from '../panels/translation/language-picker.tsx';
import { Card, CardBody } from '../ui/card.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { ToggleRow } from '../ui/toggle-row.tsx';

export function TranslationPreferencesCard() {
  const { data: preference, error } = useTranslationPreference();
  const save = useMutation({
    mutationFn: apiClient.updateTranslationPreference,
    onSuccess: (saved) => queryClient.setQueryData(queryKeys.preference, saved),
  });
  const failure = save.error ?? error;
  return (
    <Card title="聊天翻译" note="翻译会把消息文本发送至你选择的模型服务商，请自行确认是否可接受">
      <CardBody>
        {preference && (
          <>
            <ToggleRow
              label="自动翻译收到的文本消息"
              checked={preference.autoTranslate}
              disabled={save.isPending}
              onChange={(autoTranslate) => save.mutate({ autoTranslate })}
            />
            <div className="spread">
              <span>接收译文语言</span>
              <LanguagePicker
                label="接收译文语言"
                value={preference.targetLanguage}
                disabled={save.isPending}
                onChange={(targetLanguage) => save.mutate({ targetLanguage })}
              />
            </div>
          </>
        )}
        {failure && <AlertLine>{failure.message}</AlertLine>}
        <div className="stack note" data-gap="tight">
          <p>接收：客户语言 → 所选译文语言。回复语言可在聊天输入区切换。</p>
          {preference && (
            <p>
              {preference.providerId
                ? '翻译已单独指定模型，可在本页模型管理中恢复跟随默认。'
                : '翻译跟随默认模型；需要单独指定时，可展开上方模型管理的高级选项。'}
            </p>
          )}
        </div>
      </CardBody>
    </Card>
  );
}
