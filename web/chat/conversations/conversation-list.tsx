import { useVirtualizer } from '@tanstack/react-virtual';
import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Conversation } from '../../../shared/types.ts';
import { preservedList } from '../../ui/lists/preserved-list.ts';
import styles from './conversation-list.module.css';
import { CONVERSATION_ROW_HEIGHT, ConversationRow } from './conversation-row.tsx';

interface ConversationListProps {
  conversations: readonly Conversation[];
  /** What they were picked by; empty for all that the list usually holds. */
  pickedBy: string;
  openId: string | undefined;
  now: number;
  onPress: (conversation: Conversation) => void;
  onMenu: (conversation: Conversation, x: number, y: number) => void;
}

/** Draws the rows in sight only: there may be thousands. */
export function ConversationList({
  conversations,
  pickedBy,
  openId,
  now,
  onPress,
  onMenu,
}: ConversationListProps) {
  const list = useRef<HTMLDivElement>(null);
  const [focusedId, setFocusedId] = useState<string>();
  const place = (id: string | undefined) => conversations.findIndex((conversation) => conversation.id === id);
  const focused = place(focusedId);
  const tabStop = focused === -1 ? Math.max(0, place(openId)) : focused;
  const rows = useVirtualizer<Element, Element>({
    ...preservedList,
    count: conversations.length,
    getScrollElement: () => list.current,
    estimateSize: () => CONVERSATION_ROW_HEIGHT,
    overscan: 8,
    // The row at which the Tab key stops stays, however far away it is.
    rangeExtractor: ({ startIndex, endIndex, overscan, count }) => {
      const first = Math.max(0, startIndex - overscan);
      const last = Math.min(count - 1, endIndex + overscan);
      const drawn = Array.from({ length: last - first + 1 }, (_, index) => first + index);
      return tabStop < first || tabStop > last ? [tabStop, ...drawn].sort((a, b) => a - b) : drawn;
    },
  });

  // A pick begins with its first row. In the whole list the open chat is in sight: it may have been opened elsewhere.
  const isPicked = pickedBy !== '';
  useLayoutEffect(() => {
    if (pickedBy) rows.scrollToOffset(0);
  }, [rows, pickedBy]);
  const showOpen = useEffectEvent(() => {
    if (!isPicked && place(openId) !== -1) rows.scrollToIndex(place(openId));
  });
  useLayoutEffect(() => showOpen(), [openId, isPicked]);

  // A row can leave under the focus: a chat that was just read or put away. The next one takes over.
  const focusedPlace = useRef<number>(undefined);
  useLayoutEffect(() => {
    if (focusedPlace.current === undefined) return;
    if (focused !== -1) focusedPlace.current = focused;
    else {
      const position = Math.min(focusedPlace.current + 1, conversations.length);
      // Only now: by the next time the user types somewhere else.
      focusedPlace.current = undefined;
      const row = list.current?.querySelector(`[aria-posinset="${position}"]`);
      row?.querySelector('button')?.focus({ preventScroll: true });
    }
  });

  function moveFocus(event: KeyboardEvent) {
    const last = conversations.length - 1;
    const target = { ArrowDown: tabStop + 1, ArrowUp: tabStop - 1, Home: 0, End: last }[event.key];
    const next = target === undefined ? undefined : conversations[target];
    if (!next) return;
    event.preventDefault();
    flushSync(() => setFocusedId(next.id));
    rows.scrollToIndex(place(next.id));
    list.current?.querySelector<HTMLElement>('button[tabindex="0"]')?.focus({ preventScroll: true });
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys move between the buttons in it.
    <div ref={list} className={styles.list} onKeyDown={moveFocus}>
      <ul aria-label="会话列表" style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, start }) => {
          const conversation = conversations[index];
          return (
            conversation && (
              <li
                key={conversation.id}
                className={styles.item}
                style={{ top: start }}
                aria-setsize={conversations.length}
                aria-posinset={index + 1}
                onFocus={() => {
                  setFocusedId(conversation.id);
                  focusedPlace.current = index;
                }}
                onBlur={() => {
                  focusedPlace.current = undefined;
                }}
              >
                <ConversationRow
                  conversation={conversation}
                  selected={conversation.id === openId}
                  now={now}
                  isTabStop={index === tabStop}
                  onPress={() => onPress(conversation)}
                  onMenu={(x, y) => onMenu(conversation, x, y)}
                />
              </li>
            )
          );
        })}
      </ul>
    </div>
  );
}
