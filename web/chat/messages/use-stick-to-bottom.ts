import { useEffectEvent, useLayoutEffect, useRef } from 'react';

/** From how near the end counts as being there. */
const END_PX = 24;

/** Keeps the end of a list in sight while the user is there, whatever comes, grows or takes room from it. */
export function useStickToBottom(list: HTMLElement | null, isPaused: boolean): void {
  const isAtEnd = useRef(true);

  const stick = useEffectEvent(() => {
    if (list && isAtEnd.current && !isPaused) list.scrollTop = list.scrollHeight;
  });

  useLayoutEffect(() => {
    if (!list) return;
    const noteWhere = () => {
      const { scrollHeight, scrollTop, clientHeight } = list;
      // A list that is being hidden jumps to its start.
      if (clientHeight > 0) isAtEnd.current = scrollHeight - scrollTop - clientHeight < END_PX;
    };
    const sizes = new ResizeObserver(() => stick());
    for (const element of [list, ...list.children]) sizes.observe(element);
    list.addEventListener('scroll', noteWhere);
    return () => {
      sizes.disconnect();
      list.removeEventListener('scroll', noteWhere);
    };
  }, [list]);
}
