import type { KeyboardEvent } from 'react';
import { messageSearchExcerpt } from '../../../shared/messages/message-search.ts';
import type { Message } from '../../../shared/types.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { Fold } from '../../ui/fold.tsx';
import styles from './chat-search-results.module.css';

const HIT_LIMIT = 50;

interface ChatSearchResultsProps {
  contactName: string;
  messages: readonly Message[];
  query: string;
  onChoose: (messageId: string) => void;
}

/** Where the open conversation holds the text. */
export function ChatSearchResults({ contactName, messages, query, onChoose }: ChatSearchResultsProps) {
  const hits = query.trim() ? findHits(messages, query) : undefined;
  return (
    <Fold form="line" title={`聊天记录 · ${contactName}`} open>
      {hits && (
        <p className="note">
          范围：{contactName} 的已加载原文与译文，含导入记录；最多显示 {HIT_LIMIT} 条。
        </p>
      )}
      {hits?.length === 0 && <p className="soft">已加载记录中没有匹配消息，可清空条件后向上加载更早记录。</p>}
      {hits && hits.length > 0 && (
        <ul className={styles.hits} data-search-hits onKeyDown={moveFocus}>
          {hits.map(({ id, occurredAt, label, excerpt, isCut }) => (
            <li key={id}>
              <button type="button" className={styles.hit} onClick={() => onChoose(id)}>
                <span className="note">
                  {formatLocalDateTime(occurredAt)} · {label}：
                </span>
                <span
                  className={`two-lines ${styles.excerpt}`}
                  dir="auto"
                  data-cut-before={isCut.before || undefined}
                  data-cut-behind={isCut.behind || undefined}
                >
                  {excerpt}
                </span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </Fold>
  );
}

function moveFocus(event: KeyboardEvent): void {
  const hit = (event.target as Element).closest('li');
  const next = { ArrowDown: hit?.nextElementSibling, ArrowUp: hit?.previousElementSibling }[event.key];
  if (!next) return;
  event.preventDefault();
  next.querySelector('button')?.focus();
}

/** The latest ones, in their order. */
function findHits(messages: readonly Message[], query: string) {
  const hits = [];
  for (const message of messages.toReversed()) {
    const hit = messageSearchExcerpt(message, query);
    if (hit) hits.push({ id: message.id, occurredAt: message.occurredAt, ...hit });
    if (hits.length === HIT_LIMIT) break;
  }
  return hits.reverse();
}
