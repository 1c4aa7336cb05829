import { useEffectEvent, useLayoutEffect, useRef } from 'react';

/** From how near the end counts as being there. */
const END_PX = 24;

interface StickToBottomNeeds {
  isPaused: boolean;
  /** Named anew with each message that the user sends: they want to see it, wherever they were reading. */
  newestSend: string | undefined;
}

/** Keeps the end of a list in sight while the user is there, whatever comes, grows or takes room from it. */
export function useStickToBottom(
  list: HTMLElement | null,
  { isPaused, newestSend }: StickToBottomNeeds,
): void {
  const isAtEnd = useRef(true);

  const stick = useEffectEvent(() => {
    if (list && isAtEnd.current && !isPaused) list.scrollTop = list.scrollHeight;
  });

  const noteWhere = useEffectEvent((hasGrown: boolean) => {
    if (!list) return;
    const isNear = scrollRoom(list) - list.scrollTop < END_PX;
    // The browser tells late of a move: meanwhile more may have come, which is no sign that the user has left the end.
    if (isNear || isPaused || !hasGrown) isAtEnd.current = isNear;
  });

  useLayoutEffect(() => {
    if (!list || !newestSend) return;
    isAtEnd.current = true;
    list.scrollTop = list.scrollHeight;
  }, [list, newestSend]);

  useLayoutEffect(() => {
    if (!list) return;
    let knownRoom = scrollRoom(list);
    const sizes = new ResizeObserver(() => {
      stick();
      knownRoom = scrollRoom(list);
    });
    const onScroll = () => {
      // A list that is being hidden jumps to its start.
      if (list.clientHeight > 0) noteWhere(scrollRoom(list) !== knownRoom);
    };
    for (const element of [list, ...list.children]) sizes.observe(element);
    list.addEventListener('scroll', onScroll);
    return () => {
      sizes.disconnect();
      list.removeEventListener('scroll', onScroll);
    };
  }, [list]);
}

/** How far down it can be scrolled. */
const scrollRoom = ({ scrollHeight, clientHeight }: Element) => scrollHeight - clientHeight;
