import { type Range, useVirtualizer } from '@tanstack/react-virtual';
import { useLayoutEffect, useMemo, useState } from 'react';

interface RowsInSightNeeds {
  count: number;
  /** Of a usual row, in pixels. Each drawn row tells its own: `ref={measure} data-index={index}`. */
  height: number;
  /** A row that stays drawn wherever the user scrolls, since something is being typed in it. */
  keptIndex?: number;
  /** What the rows were picked by, in a list that scrolls by itself: each pick begins with its first row. */
  pickedBy?: string;
}

/**
 * Which rows of a long list to draw: those in sight, and a few more. The list scrolls with whatever it stands in, and
 * fills the room of the others with `before` and `after`, in pixels.
 */
export function useRowsInSight({ count, height, keptIndex = -1, pickedBy }: RowsInSightNeeds) {
  const [list, setList] = useState<HTMLElement | null>(null);
  const [top, setTop] = useState(0);
  const scroller = useMemo(() => scrollerOf(list), [list]);
  const rows = useVirtualizer({
    count,
    getScrollElement: () => scroller,
    estimateSize: () => height,
    scrollMargin: top,
    rangeExtractor: (range) => indexes(range, keptIndex),
  });

  // What stands above the list can grow and shrink at any time; a hidden page has no places.
  useLayoutEffect(() => {
    if (!list || !scroller?.clientHeight) return;
    const distance = list.getBoundingClientRect().top - scroller.getBoundingClientRect().top;
    setTop(Math.round(distance + scroller.scrollTop));
  });

  useLayoutEffect(() => {
    if (pickedBy !== undefined) rows.scrollToOffset(0);
  }, [rows, pickedBy]);

  const drawn = rows.getVirtualItems();
  return {
    listRef: setList,
    measure: rows.measureElement,
    indexes: drawn.map(({ index }) => index),
    before: (drawn[0]?.start ?? top) - top,
    after: rows.getTotalSize() - ((drawn.at(-1)?.end ?? top) - top),
  };
}

const OVERSCAN = 8;

function indexes({ startIndex, endIndex, count }: Range, keptIndex: number): number[] {
  const kept = keptIndex === -1 ? startIndex : keptIndex;
  const first = Math.max(0, Math.min(startIndex - OVERSCAN, kept));
  const last = Math.min(count - 1, Math.max(endIndex + OVERSCAN, kept));
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

function scrollerOf(element: HTMLElement | null): HTMLElement | null {
  let parent = element?.parentElement ?? null;
  while (parent && !/auto|scroll/.test(getComputedStyle(parent).overflowY)) parent = parent.parentElement;
  return parent;
}
