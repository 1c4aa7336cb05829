/*
 * Reads the records behind one figure and lists them in a modal. Only the rows in sight are
 * rendered, and padding above and below the list stands for the rest. The chat mutation is handed
 * in by the page, so opening a conversation from either place disables the buttons here, and its
 * error is shown in this window while it is open.
 */
import { useQuery } from '@tanstack/react-query';
import { queries } from '../../../api/query-table.ts';
import type { Figure } from '../../../api/routes/customers.ts';
import { formatShanghaiDateTime, withShanghaiTimes } from '../../../format/dates.ts';
import { Button } from '../../../ui/button.tsx';
import { RowText } from '../../../ui/card.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { useRowsInSight } from '../../../ui/lists/use-rows-in-sight.ts';
import { Modal } from '../../../ui/modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { LoadError, SkeletonList } from '../../../ui/placeholders.tsx';
import type { useOpenCustomerChat } from '../use-open-customer-chat.ts';
import styles from './overview.module.css';

/**
 * `figure` is what the server is asked for, while the other fields are only shown. The unit is 项
 * where each row is a task, since one customer may then fill several rows.
 */
export interface DrillDownContent {
  title: string;
  explanation: string;
  figure: Figure;
  unit: '项' | '位客户';
}

interface DrillDownProps {
  content: DrillDownContent;
  chat: ReturnType<typeof useOpenCustomerChat>;
  onClose: () => void;
}

/** The customers or tasks behind a figure. */
export function DrillDown({ content, chat, onClose }: DrillDownProps) {
  const { title, explanation, figure, unit } = content;
  // Data and error can both be present after a failed second read; the error then stands above the
  // old rows.
  const { data, error, isFetching, refetch } = useQuery(queries.customersBehind(figure));
  const rows = data ?? [];
  // Called before there is an answer too, with a count of 0, because a hook may not be skipped.
  // Each rendered row hands its element to `measure`, and `data-index` says which one it is.
  const inSight = useRowsInSight({ count: rows.length, height: 76 });
  return (
    <Modal width="large" title={title} onClose={onClose}>
      <p className="soft">{explanation}</p>
      {data && (
        <p className="strong">
          共 {rows.length} {unit}
        </p>
      )}
      {chat.error && <AlertLine>{chat.error.message}</AlertLine>}
      {error && (
        <LoadError message={error.message} retryLabel="加载失败 · 重试" busy={isFetching} onRetry={refetch} />
      )}
      {!data && !error && <SkeletonList />}
      {data?.length === 0 && <p className="soft">这段时间没有对应记录</p>}
      <ul
        ref={inSight.listRef}
        aria-label={title}
        style={{ paddingTop: inSight.before, paddingBottom: inSight.after }}
      >
        {inSight.indexes.map((index) => {
          const row = rows[index];
          // Should an index lie past the end of a shorter new answer, nothing is drawn, where the
          // destructuring below would throw.
          if (!row) return null;
          const { id, name, phone, accounts, evidence, at, quoteNumber } = row;
          // The time and the quote number may be missing. Empty parts are filtered out before
          // joining, so no separator is left dangling.
          const facts = [withShanghaiTimes(evidence), at && formatShanghaiDateTime(at), quoteNumber];
          return (
            <li key={id} ref={inSight.measure} data-index={index} className={styles.detail}>
              <RowText>
                <span className="strong clip">
                  <LatinText text={name} />
                </span>
                <span className="note clip">
                  <LatinText text={`${phone} · ${accounts}`} />
                </span>
                <span className="soft">
                  <LatinText text={facts.filter(Boolean).join(' · ')} />
                </span>
              </RowText>
              <Button size="small" disabled={chat.isPending} onClick={() => chat.mutate(row)}>
                打开会话
              </Button>
            </li>
          );
        })}
      </ul>
    </Modal>
  );
}
