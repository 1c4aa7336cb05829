import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { readStored, tryStorage, writeStored } from '../../browser-storage.ts';
import { modalStack } from '../../ui/modal-stack.ts';

const storageKey = 'vorn.client-panel.v1';
const ROOM_FOR_ALL = 1024;

/** Whether the panel stands beside the chat, which this browser remembers, or lies over it in a narrow window. */
export function useClientPanelLayout(conversationId: string | undefined) {
  /** Around conversations, chat and panel. */
  const container = useRef<HTMLDivElement>(null);
  const [isNarrow, setIsNarrow] = useState(true);
  const [isDocked, setIsDocked] = useState(wasDocked);
  /** It is opened for one customer: over the chat with the next one it would be in the way. */
  const [drawerFor, setDrawerFor] = useState<string>();

  const isOpen = isNarrow ? conversationId !== undefined && drawerFor === conversationId : isDocked;
  // The drawer itself is a window, and may go.
  const whenMovable = useEffectEvent((move: () => void) =>
    modalStack.whenClear(move, isNarrow && isOpen ? 1 : 0),
  );

  useLayoutEffect(() => {
    const element = container.current;
    if (!element) return;
    const measure = () => {
      // A page that is hidden has no width, and is to be found again as it was.
      if (element.clientWidth === 0) return;
      const lacksRoom = element.clientWidth < ROOM_FOR_ALL;
      setIsNarrow(lacksRoom);
      if (!lacksRoom) setDrawerFor(undefined);
    };
    measure();
    const observer = new ResizeObserver(() => whenMovable(measure));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  return {
    container,
    isNarrow,
    isOpen,
    toggle() {
      if (isNarrow) {
        setDrawerFor(isOpen ? undefined : conversationId);
      } else {
        setIsDocked(!isDocked);
        writeStored(storageKey, JSON.stringify({ open: !isDocked }));
      }
    },
  };
}

export type ClientPanelLayout = Omit<ReturnType<typeof useClientPanelLayout>, 'container'>;

function wasDocked(): boolean {
  return tryStorage(() => JSON.parse(readStored(storageKey) ?? '{}')?.open) !== false;
}
