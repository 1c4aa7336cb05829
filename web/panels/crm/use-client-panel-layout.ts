import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { readStored, tryStorage, writeStored } from '../../browser-storage.ts';
import { modalStack } from '../../ui/modal-stack.ts';

const storageKey = 'vorn.client-panel.v1';
const ROOM_FOR_ALL = 1024;

/** Whether the panel stands beside the chat, which this browser remembers, or lies over it in a narrow window. */
export function useClientPanelLayout(conversationId: string | undefined) {
  /** Around conversations, chat and panel. */
  const container = useRef<HTMLDivElement>(null);
  const [isNarrow, setIsNarrow] = useState(true);
  const [layout, setLayout] = useState(clientPanelLayoutState);
  /** It is opened for one customer: over the chat with the next one it would be in the way. */
  const [drawerFor, setDrawerFor] = useState<string>();

  const isOpen = isNarrow ? conversationId !== undefined && drawerFor === conversationId : layout.open;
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

  useEffect(() => {
    writeStored(storageKey, JSON.stringify(layout));
  }, [layout]);

  return {
    container,
    isNarrow,
    isOpen,
    toggle() {
      if (isNarrow) {
        setDrawerFor(isOpen ? undefined : conversationId);
      } else {
        setLayout({ ...layout, open: !layout.open });
      }
    },
  };
}

export type ClientPanelLayout = Omit<ReturnType<typeof useClientPanelLayout>, 'container'>;

/** As this browser kept it. The page's own layout decides how wide the panel stands; the width is kept within its bounds. */
export function clientPanelLayoutState(): { width: number; open: boolean } {
  const { width, open } = tryStorage(() => JSON.parse(readStored(storageKey) ?? '{}')) ?? {};
  return {
    width: Number.isFinite(width) ? Math.min(320, Math.max(220, width)) : 256,
    open: open !== false,
  };
}
