/** Storage can be forbidden, full or unreadable: then this gives nothing, and the page goes on without it. */
export function tryStorage<Value>(use: () => Value): Value | undefined {
  try {
    return use();
  } catch {
    return undefined;
  }
}

/** What this browser keeps from earlier visits. */
export function readStored(key: string): string | undefined {
  return tryStorage(() => localStorage.getItem(key)) ?? undefined;
}

/** Says whether the browser kept it. */
export function writeStored(key: string, value: string): boolean {
  return tryStorage(() => localStorage.setItem(key, value) ?? true) ?? false;
}
