/** Below every message of the customer, and at the end of a chat, stands an element with an id under this name. */
const marker = 'data-read-marker';

export const readMarker = (messageId: string) => ({ [marker]: messageId });

/**
 * The messages of the customer that the user sees at this moment: wholly in the list, with nothing over them, in a
 * window that has the user's attention.
 */
export function seenMessages(list: HTMLElement): string[] {
  // In the tray the window still counts as visible; only the focus tells that nobody looks at it.
  if (document.visibilityState !== 'visible' || !document.hasFocus()) return [];
  const { top, bottom } = list.getBoundingClientRect();
  const from = Math.max(0, top);
  const to = Math.min(window.innerHeight, bottom);
  return Array.from(list.querySelectorAll(`[${marker}]`))
    .filter((element) => {
      const place = element.getBoundingClientRect();
      return place.height > 0 && place.top >= from && place.bottom <= to && isUncovered(place, list);
    })
    .map((element) => element.getAttribute(marker) ?? '');
}

function isUncovered({ left, right, top, bottom }: DOMRect, list: HTMLElement): boolean {
  const x = Math.min(Math.max((left + right) / 2, 0), window.innerWidth - 1);
  const y = Math.min(Math.max((top + bottom) / 2, 0), window.innerHeight - 1);
  return list.contains(document.elementFromPoint(x, y));
}
