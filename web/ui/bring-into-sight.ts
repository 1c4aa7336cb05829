/** For what comes as the answer to a press and stands below it, where a small window ends. */
export function bringIntoSight(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' });
}
