/*
 * Reads a customer's requirement records page by page and shows one editor for each conversation
 * context. The loaded pages are flattened into one list, from which both the count of pending
 * candidates and the record of each editor are taken. The query is repeated by polling, and
 * further pages come only on a click. When the section is what the customer's file was opened for,
 * it also takes the focus and is kept in sight.
 */
import { keepPreviousData, useInfiniteQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { type CustomerScope, queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { Button } from '../../../ui/button.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { keepInSight } from '../../../ui/keep-in-sight.ts';
import { StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import type { CustomerContext } from './customer-context.ts';
import { RequirementEditor } from './requirement-editor.tsx';
import type { OpenSource } from './requirement-source.tsx';

interface CustomerRequirementsProps extends CustomerScope {
  /**
   * These decide which editors appear, not the records: a context without a loaded record still
   * gets an editor, with record undefined.
   */
  contexts: readonly CustomerContext[];
  onSource?: OpenSource;
  /** They are what the customer's file was opened for. */
  isSought?: boolean;
}

/** What the customer wants, conversation by conversation. Only a person confirms it. */
export function CustomerRequirements({ contexts, onSource, isSought, ...scope }: CustomerRequirementsProps) {
  const requirements = useInfiniteQuery({
    ...queries.customerRequirements(scope),
    retry: false,
    // What is typed below outlives a corrected number, which makes the person another customer.
    placeholderData: keepPreviousData,
    refetchInterval: usePolling(15_000),
  });
  const { data, error, isPending, isFetching, hasNextPage, isFetchingNextPage } = requirements;
  // Empty until the first page is there. An error in a later read leaves the data in place, so the
  // editors stay beside the error line.
  const records = data?.pages.flatMap(({ items }) => items) ?? [];
  // Counts over the loaded pages only: records with 2 and 1 pending candidates give 3, and loading
  // a further page can raise it.
  const pending = records.flatMap(({ candidates }) =>
    candidates.filter(({ status }) => status === 'pending'),
  );
  const fold = useRef<HTMLDetailsElement>(null);
  // The summary takes the focus without scrolling, as keepInSight looks after the position within
  // the parent element. What keepInSight returns goes to React as the cleanup, for when isSought
  // changes or the section is unmounted.
  useEffect(() => {
    const file = fold.current?.parentElement;
    if (!isSought || !file) return;
    fold.current?.querySelector('summary')?.focus({ preventScroll: true });
    return keepInSight(file, () => fold.current);
  }, [isSought]);
  return (
    <Fold
      ref={fold}
      title={<span className="heading">客户需求</span>}
      summary={`人工确认 · ${pending.length} 条候选待核对`}
    >
      <p className="note">未知项可留空。需求记录仅用于核对，不构成价格或交期授权。</p>
      {isPending && <StatusLine busy>正在读取需求…</StatusLine>}
      {error && (
        <LoadError
          message={error.message}
          retryLabel="需求加载失败 · 重试"
          busy={isFetching}
          onRetry={requirements.refetch}
        />
      )}
      {data && contexts.length === 0 && <p className="soft">请先建立客户会话，再确认所属账号的需求。</p>}
      {data &&
        contexts.map((context) => (
          <RequirementEditor
            key={`${scope.scopeKey} ${context.conversationId}`}
            {...scope}
            context={context}
            record={records.find(
              ({ accountId, conversationId }) =>
                accountId === context.accountId && conversationId === context.conversationId,
            )}
            onSource={onSource}
          />
        ))}
      {hasNextPage && (
        <div>
          <Button size="small" busy={isFetchingNextPage} onClick={() => requirements.fetchNextPage()}>
            加载更多需求
          </Button>
        </div>
      )}
    </Fold>
  );
}
