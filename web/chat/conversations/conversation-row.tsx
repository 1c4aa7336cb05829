import { AlarmClock, Ellipsis } from 'lucide-react';
import { type MouseEvent, useId } from 'react';
import { isOverdue } from '../../../shared/conversations/conversation-workflow.ts';
import type { Conversation } from '../../../shared/types.ts';
import { formatListTime } from '../../format/dates.ts';
import { Avatar } from '../../ui/avatar.tsx';
import { Button, IconButton } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import styles from './conversation-row.module.css';

/** What a row takes up; the list draws only what is seen, and so has to know. */
export const CONVERSATION_ROW_HEIGHT = 60;

interface ConversationRowProps {
  conversation: Conversation;
  selected: boolean;
  now: number;
  /** The Tab key stops at one row only; the arrow keys lead to the others. */
  isTabStop: boolean;
  onPress: () => void;
  onMenu: (x: number, y: number) => void;
}

export function ConversationRow({
  conversation,
  selected,
  now,
  isTabStop,
  onPress,
  onMenu,
}: ConversationRowProps) {
  const { contactName, contactPhone, contactAvatarUrl, providerConversationId } = conversation;
  const { lastMessage, lastMessageAt, unreadCount, hiddenAt } = conversation;
  const factsId = useId();
  const tabIndex = isTabStop ? 0 : -1;

  function openMenuAtPointer(event: MouseEvent) {
    event.preventDefault();
    onMenu(event.clientX, event.clientY);
  }

  function openMenuBelow({ currentTarget }: MouseEvent) {
    const { left, bottom } = currentTarget.getBoundingClientRect();
    onMenu(left, bottom);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button in the row offers the same menu.
    <div
      className={styles.row}
      data-unread={unreadCount > 0 || undefined}
      data-selected={selected || undefined}
      data-removed={hiddenAt ? true : undefined}
      onContextMenu={openMenuAtPointer}
    >
      <Avatar
        name={contactName}
        person={contactPhone || providerConversationId}
        url={contactAvatarUrl}
        size={36}
      />
      <div className={styles.text}>
        <button
          type="button"
          className={styles.name}
          title={contactName}
          aria-current={selected || undefined}
          aria-describedby={factsId}
          tabIndex={tabIndex}
          onClick={onPress}
        >
          <LatinText text={contactName} />
        </button>
        <div id={factsId} className={styles.facts}>
          {unreadCount > 0 && (
            <span className={styles.unread} role="img" aria-label={`${unreadCount} 条未读`} />
          )}
          {lastMessageAt && <time className={styles.time}>{formatListTime(lastMessageAt, now)}</time>}
          <span className={styles.last} dir="auto">
            <LatinText text={lastMessage || '暂无消息'} />
          </span>
          {isOverdue(conversation, now) && (
            <span className={styles.overdue} role="img" title="下一步已超期" aria-label="下一步已超期">
              <AlarmClock />
            </span>
          )}
        </div>
      </div>
      <div className={styles.actions}>
        {hiddenAt && (
          <Button size="small" tabIndex={tabIndex} onClick={onPress}>
            恢复
          </Button>
        )}
        <IconButton
          size="small"
          label={`${contactName} 会话菜单`}
          title="会话菜单"
          tabIndex={tabIndex}
          onClick={openMenuBelow}
        >
          <Ellipsis />
        </IconButton>
      </div>
    </div>
  );
}
