import {
  measureElement as measure,
  observeElementOffset as observeOffset,
  type Virtualizer,
} from '@tanstack/react-virtual';

type Rows = Virtualizer<Element, Element>;

/**
 * Options for every list that draws only the rows in sight. On a hidden page nothing has a height and every list reads
 * as scrolled to its start; the list keeps what it knew, since nobody tells it when the page is shown again.
 */
export const preservedList = {
  measureElement(row: Element, change: ResizeObserverEntry | undefined, rows: Rows): number {
    const index = rows.indexFromElement(row);
    const known = rows.itemSizeCache.get(rows.options.getItemKey(index));
    return measure(row, change, rows) || (known ?? rows.options.estimateSize(index));
  },
  observeElementOffset(rows: Rows, report: (offset: number, isScrolling: boolean) => void) {
    return observeOffset(rows, (offset, isScrolling) => {
      const isHidden = rows.scrollElement?.clientHeight === 0;
      report(isHidden ? (rows.scrollOffset ?? 0) : offset, isScrolling);
    });
  },
};
