/** What a page may show of a stored secret, so that the user recognises it. */
export function secretMask(secret: string): string {
  return `****${secret.slice(-4)}`;
}
