import { useQuery } from '@tanstack/react-query';
import { useContext, useRef } from 'react';
import type { ExplanationLines } from '../../../shared/explanations/message-explanation.ts';
import { apiClient } from '../../api/api-client.ts';
import { useAiProviders } from '../../api/queries.ts';
import { queries } from '../../api/query-table.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';
import { ModelRequiredNotice } from '../../settings/ai-models/model-required-notice.tsx';
import { Button } from '../../ui/button.tsx';
import { Facts } from '../../ui/card.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { PrivateMark } from '../../ui/private-mark.tsx';
import { AiDraftContext } from '../ai-drafts/ai-draft-context.ts';
import styles from './message-explanation.module.css';

const rows: [line: keyof ExplanationLines, label: string][] = [
  ['question', '他在问什么'],
  ['subtext', '潜台词'],
  ['caution', '你该注意'],
];

/** What a message means, for the user alone. The model is asked when this is first shown, and again only on a press. */
export function MessageExplanation({ messageId }: { messageId: string }) {
  const { ready, providerId } = useModelReadiness();
  const { data: models } = useAiProviders();
  const model = models?.find(({ id }) => id === providerId)?.model;
  const isWantedAnew = useRef(false);
  const explanation = useQuery({
    queryKey: [...queries.messageExplanations.queryKey, messageId, providerId, model],
    queryFn() {
      const refresh = isWantedAnew.current;
      isWantedAnew.current = false;
      return apiClient.explainMessage(messageId, { providerId, refresh });
    },
    enabled: ready && model !== undefined,
    // Each call may cost money.
    meta: { costsMoney: true },
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: Number.POSITIVE_INFINITY,
    retry: false,
    retryOnMount: false,
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
  });
  const { data, error, isFetching, refetch } = explanation;
  // An imported chat has none: nobody can answer there.
  const draft = useContext(AiDraftContext);

  function explainAnew() {
    isWantedAnew.current = true;
    refetch();
  }

  return (
    <section className={styles.explanation} aria-label="消息解释，仅你可见">
      <header className="spread">
        <PrivateMark>仅你可见 · 不会发送</PrivateMark>
        {data && <span className="note">生成于 {formatLocalDateTime(data.createdAt)}</span>}
      </header>
      <ModelRequiredNotice />
      {ready && error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
      {ready && !error && (
        <Facts facts={rows.map(([line, label]) => [label, data?.[line] ?? <Waiting key={line} />])} />
      )}
      {data && (
        <>
          <p className="note">基于生成时的对话；客户澄清后请主动重新解释，可能产生模型费用。</p>
          {draft && (
            <p className="note">
              下面操作使用会话草稿（最近 6 条及较早摘要），未绑定本条解释。新报价需自行选择并核对产品。
            </p>
          )}
          <div className="row wrap">
            {draft && (
              <Button size="small" onClick={() => draft.isOpen || draft.toggle()}>
                查看会话澄清草稿
              </Button>
            )}
            {draft && (
              <Button size="small" onClick={draft.quote}>
                新建报价（手动选产品）
              </Button>
            )}
            <Button size="small" kind="plain" busy={isFetching} onClick={explainAnew}>
              重新解释（调用模型）
            </Button>
          </div>
        </>
      )}
    </section>
  );
}

function Waiting() {
  return <span className={styles.waiting} role="img" aria-label="正在解释" />;
}
