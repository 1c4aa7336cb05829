/*
 * Shows a customer's history as one list, with links to the document or conversation behind an
 * entry. Pages from the infinite query are merged by id, sorted by time and drawn by Entry, which
 * asks stateOf and bodyOf for its texts. Manual records open in a modal, whose entry is the only
 * state kept here. The same error line serves the first read and later pages, but its retry
 * repeats the one that failed.
 */
import { useInfiniteQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { TimelineEntry } from '../../../../shared/crm/customer-timeline.ts';
import { compareCodeUnits } from '../../../../shared/text.ts';
import { queries } from '../../../api/query-table.ts';
import { formatShanghaiDateTime, withShanghaiTimes } from '../../../format/dates.ts';
import { moneyText } from '../../../format/money.ts';
import { Button, TextButton } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import styles from './customer-timeline.module.css';

interface CustomerTimelineProps {
  customerId: string;
  /**
   * The message id goes along when the entry has one, so that the caller can lead to that message
   * and not only to its conversation.
   */
  onConversation: (conversationId: string, messageId?: string) => void;
  onDocument: (documentId: string) => void;
}

/** Everything that happened with a customer, the newest first. */
export function CustomerTimeline({ customerId, onConversation, onDocument }: CustomerTimelineProps) {
  const timeline = useInfiniteQuery({ ...queries.customerTimeline(customerId), retry: false });
  // Holds the entry itself and not its id, so an open modal keeps showing what was clicked even
  // when the list is read again.
  const [shown, setShown] = useState<TimelineEntry>();
  const { data, error, isPending, isFetching, isFetchingNextPage, hasNextPage } = timeline;
  // What was noted while pages were read may stand in two of them.
  const loaded = new Map(data?.pages.flatMap(({ items }) => items).map((entry) => [entry.id, entry]));
  // Sorted again here, as merged pages need not be in order. Entries of the same moment go by id,
  // which keeps their order the same from one render to the next; a time that can't be parsed
  // gives NaN, which also falls through to the id.
  const entries = [...loaded.values()].sort(
    (a, b) => Date.parse(b.at) - Date.parse(a.at) || compareCodeUnits(a.id, b.id),
  );
  return (
    <section className="stack" aria-label="时间线">
      <div className="spread">
        <h3 className="heading">时间线</h3>
        <span className="note">Asia/Shanghai · 消息每批 20 条，按时间展开</span>
      </div>
      {isPending && <StatusLine busy>正在读取跟进记录…</StatusLine>}
      {data && entries.length === 0 && <p className="soft">还没有跟进记录</p>}
      <ol className={styles.timeline}>
        {entries.map((entry) => (
          <Entry
            key={entry.id}
            entry={entry}
            onConversation={onConversation}
            onDocument={onDocument}
            onShow={() => setShown(entry)}
          />
        ))}
      </ol>
      {error && (
        <LoadError
          message={error.message}
          retryLabel={data ? '后续记录加载失败 · 重试' : '加载失败 · 重试'}
          busy={isFetching}
          onRetry={() => (timeline.isFetchNextPageError ? timeline.fetchNextPage() : timeline.refetch())}
        />
      )}
      {hasNextPage && !error && (
        <div>
          <Button size="small" busy={isFetchingNextPage} onClick={() => timeline.fetchNextPage()}>
            {isFetchingNextPage ? '正在展开…' : '展开更多记录'}
          </Button>
        </div>
      )}
      {shown && <OriginalRecord entry={shown} onClose={() => setShown(undefined)} />}
    </section>
  );
}

interface EntryProps {
  entry: TimelineEntry;
  onConversation: CustomerTimelineProps['onConversation'];
  onDocument: CustomerTimelineProps['onDocument'];
  onShow: () => void;
}

/**
 * At most one link leads away from an entry: a document goes before a conversation, so an entry
 * with both ids offers only the document. The button for the original record is independent of
 * that and can stand beside it.
 */
function Entry({ entry, onConversation, onDocument, onShow }: EntryProps) {
  const { kind, title, accountName, at, conversationId, messageId, documentId } = entry;
  // Only these two kinds have an original record to show.
  const isNoted = kind === 'followup' || kind === 'task';
  const state = stateOf(entry);
  return (
    <li>
      <p>
        <span className="strong">
          <LatinText text={title} />
        </span>{' '}
        <span className="note">
          <LatinText text={`${accountName} · ${formatShanghaiDateTime(at)}`} />
        </span>
      </p>
      <p className="soft">
        <LatinText text={bodyOf(entry)} />
      </p>
      {state && (
        <p className="note">
          <LatinText text={state} />
        </p>
      )}
      <p className="row note">
        {documentId && <TextButton onClick={() => onDocument(documentId)}>查看单据</TextButton>}
        {!documentId && conversationId && (
          <TextButton onClick={() => onConversation(conversationId, messageId)}>
            {kind === 'message' ? '回到这条消息' : '回到来源会话'}
          </TextButton>
        )}
        {isNoted && <TextButton onClick={onShow}>查看原记录</TextButton>}
      </p>
    </li>
  );
}

/**
 * Takes its text from bodyOf as the list does, so both read alike, but puts a fixed phrase where
 * the list leaves an empty body blank.
 */
function OriginalRecord({ entry, onClose }: { entry: TimelineEntry; onClose: () => void }) {
  return (
    <Modal title="跟进原记录" onClose={onClose}>
      <p className="strong">
        <LatinText text={`${entry.title} · ${entry.accountName}`} />
      </p>
      <p className="note">{formatShanghaiDateTime(entry.at)}</p>
      <p>{bodyOf(entry) || '未补充文字'}</p>
      <p className="note">
        <LatinText text={`记录 ID：${entry.id}`} />
      </p>
    </Modal>
  );
}

/**
 * A status that isn't listed here is shown as it came, so a new one appears untranslated until it
 * gets its label.
 */
const statusLabels = new Map([
  ['received', '已收到'],
  ['accepted', '已发出'],
  ['sent', '已发送'],
  ['delivered', '已送达'],
  ['read', '已读'],
  ['draft', '草稿'],
  ['sending', '发送中'],
  ['failed', '失败'],
  ['void', '已作废'],
  ['queued', '排队中'],
  ['unknown', '状态未确认'],
]);

/**
 * Gives the line below the body; an empty string makes Entry leave that line out. Only messages
 * and quotes have one.
 */
function stateOf({
  kind,
  status = '',
  imported,
  currency = null,
  amount,
  validUntil,
}: TimelineEntry): string {
  const label = statusLabels.get(status) ?? status;
  if (kind === 'message') return imported ? `${label} · 手机导入记录` : label;
  if (kind !== 'quote') return '';
  // The check is for the type and not for truth, so an amount of 0 is still shown as money, while
  // a missing one gives false and is filtered out below.
  const money = typeof amount === 'number' && moneyText(currency, amount);
  // Parts that are missing leave no separator behind: a quote with status 'sent', no amount and a
  // validity of V reads '已发送 · 有效期至 V'.
  return [money, label, validUntil && `有效期至 ${validUntil}`].filter(Boolean).join(' · ');
}

/**
 * Only the body of a task goes through withShanghaiTimes; that of any other kind is shown as
 * stored.
 */
function bodyOf({ kind, body }: TimelineEntry): string {
  return kind === 'task' ? withShanghaiTimes(body) : body;
}
