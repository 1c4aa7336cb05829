import { useMutation } from '@tanstack/react-query';
import type { TranslationPreference } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { useTranslationPreference } from '../../api/queries.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { Check } from '../../ui/check.tsx';
import { AlertLine } from '../../ui/notes.tsx';

const queryKey = queryKeys.preference;

/** Whether the chat says beside each translation who made it. */
export function TranslationSourceSetting() {
  const { data: preference, error } = useTranslationPreference();
  const change = useMutation({
    mutationFn: (showTranslationSource: boolean) =>
      apiClient.updateTranslationPreference({ showTranslationSource }),
    async onMutate(showTranslationSource) {
      await queryClient.cancelQueries({ queryKey });
      const before = queryClient.getQueryData<TranslationPreference>(queryKey);
      if (before) queryClient.setQueryData(queryKey, { ...before, showTranslationSource });
      return before;
    },
    onError: (_error, _showTranslationSource, before) => queryClient.setQueryData(queryKey, before),
    onSuccess: (saved) => queryClient.setQueryData(queryKey, saved),
  });
  const failure = change.error ?? error;
  return (
    <section className="stack" data-gap="tight" aria-label="翻译来源">
      <h3 className="heading">翻译来源</h3>
      <Check
        checked={preference?.showTranslationSource ?? false}
        disabled={!preference || change.isPending}
        onChange={({ target }) => change.mutate(target.checked)}
      >
        显示翻译来源说明
      </Check>
      <p className="note">
        默认只用细线颜色区分。打开后，译文旁显示「机器翻译」或「人工校对」。点击译文可校对，保存后会记住。
      </p>
      {failure && <AlertLine>{failure.message}</AlertLine>}
    </section>
  );
}
