import { Ellipsis } from 'lucide-react';
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { correctionOpening } from '../../../shared/messages/correction.ts';
import type { RetainedSend } from '../../../shared/sending/send-queue-status.ts';
import type { Message, Provider } from '../../../shared/types.ts';
import { formatLocalClock, formatLocalDateTime } from '../../format/dates.ts';
import { RelatedKnowledge } from '../../panels/knowledge/related-knowledge.tsx';
import { IconButton } from '../../ui/button.tsx';
import { MessageMediaCard } from '../attachments/message-media-card.tsx';
import styles from './message-row.module.css';
import { MessageState } from './message-state.tsx';
import { readMarker } from './seen-messages.ts';

interface MessageRowProps {
  message: Message;
  /** The channel that it came or went by. */
  provider: Provider;
  /** The message before it came from the same side. */
  continues: boolean;
  highlighted: boolean;
  /** What the send queue holds of it. */
  held: RetainedSend | undefined;
  onMenu: (x: number, y: number, selectedText: string) => void;
  /** Shows what the owner knows of a term. */
  onKnowledge: (entryId: string) => void;
  /** Stands in the bubble, under the text. */
  translation: ReactNode;
  /** Buttons beside the bubble. */
  actions: ReactNode;
  /** Stands for a moment beside the time, where it moves nothing. */
  note: ReactNode;
  /** What is to be read below the message. */
  children: ReactNode;
}

export function MessageRow({
  message,
  provider,
  continues,
  highlighted,
  held,
  onMenu,
  onKnowledge,
  translation,
  actions,
  note,
  children,
}: MessageRowProps) {
  const { id, body, direction, revokedAt, occurredAt, media } = message;
  const isOutgoing = direction === 'outbound';
  // One that the page has not sent yet has no name but its own: there is nothing to be done with it.
  const hasMenu = !revokedAt && id !== message.clientMessageId;

  function openMenuAtPointer(event: MouseEvent<HTMLElement>) {
    const pressed = event.target as Element;
    // What a window shows that was opened from the message is no part of it, though its events come here.
    if (!hasMenu || !event.currentTarget.contains(pressed) || pressed.closest('input, textarea')) return;
    event.preventDefault();
    onMenu(event.clientX, event.clientY, selectedTextIn(event.currentTarget));
  }

  function openMenuBelow({ currentTarget }: MouseEvent) {
    const { left, bottom } = currentTarget.getBoundingClientRect();
    const row = currentTarget.closest('article');
    onMenu(left, bottom + 4, row ? selectedTextIn(row) : '');
  }

  return (
    <article
      id={`message-${id}`}
      data-message-id={id}
      className={styles.message}
      data-side={isOutgoing ? 'out' : 'in'}
      data-continues={continues || undefined}
      data-found={highlighted || undefined}
      data-revoked={revokedAt ? true : undefined}
      onContextMenu={openMenuAtPointer}
    >
      <div className={styles.line}>
        <div className={styles.bubble}>
          {revokedAt ? (
            '你撤回了一条消息'
          ) : (
            <>
              <MessageMediaCard message={message} provider={provider} />
              {body && media?.fileName !== body && (
                // biome-ignore lint/a11y/useSemanticElements: a fieldset is for controls.
                <div
                  role="group"
                  className={styles.body}
                  dir="auto"
                  tabIndex={-1}
                  aria-label={isOutgoing ? '已发送消息正文' : '收到的消息正文'}
                  onKeyDown={selectOnlyThis}
                >
                  {body}
                </div>
              )}
              {translation}
              <RelatedKnowledge text={body} tags onOpen={onKnowledge} />
            </>
          )}
        </div>
        {hasMenu && (
          <span className={styles.actions}>
            {actions}
            <IconButton label="打开消息操作" onClick={openMenuBelow}>
              <Ellipsis />
            </IconButton>
          </span>
        )}
      </div>
      <p className={styles.meta}>
        <time dateTime={occurredAt} title={formatLocalDateTime(occurredAt)}>
          {formatLocalClock(occurredAt)}
        </time>
        {body.startsWith(correctionOpening) && <span>更正此前的话</span>}
        {isOutgoing && !revokedAt && <MessageState message={message} held={held} />}
        {note}
      </p>
      {children}
      {!isOutgoing && <span className={styles.readMarker} {...readMarker(id)} />}
    </article>
  );
}

function selectedTextIn(element: Element): string {
  const selection = getSelection();
  const isInside =
    selection && element.contains(selection.anchorNode) && element.contains(selection.focusNode);
  return isInside ? selection.toString() : '';
}

function selectOnlyThis(event: KeyboardEvent): void {
  if (event.key.toLowerCase() !== 'a' || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  getSelection()?.selectAllChildren(event.currentTarget);
}
