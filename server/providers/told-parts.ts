/** What a message tells of a place, an order or a product, as far as it tells it. A latitude of 0 is a place too. */
export function joined(...parts: (string | number | null | undefined)[]): string {
  return parts.filter((part) => part !== undefined && part !== null && part !== '').join(' · ');
}
