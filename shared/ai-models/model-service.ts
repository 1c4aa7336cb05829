/** Whether two addresses lead to the same service: only that one is given the key that was stored for it. */
export function isSameService(one: string, other: string): boolean {
  const origin = URL.parse(one)?.origin;
  return origin !== undefined && origin === URL.parse(other)?.origin;
}
