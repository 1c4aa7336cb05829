/** How much two texts have in common, from 0 to 1, by pairs of neighbouring characters: so it works without blanks too. */
export function draftSimilarity(one: string, other: string): number {
  const [first, second] = [charactersOf(one), charactersOf(other)];
  if (first.join('') === second.join('')) return 1;
  if (first.length < 2 || second.length < 2) return 0;
  const counts = new Map<string, number>();
  for (const pair of pairsOf(first)) counts.set(pair, (counts.get(pair) ?? 0) + 1);
  let common = 0;
  for (const pair of pairsOf(second)) {
    const left = counts.get(pair) ?? 0;
    if (left === 0) continue;
    counts.set(pair, left - 1);
    common++;
  }
  return (2 * common) / (first.length + second.length - 2);
}

function charactersOf(text: string): string[] {
  return Array.from(
    text
      .normalize('NFKC')
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]/gu, ''),
  );
}

function pairsOf(characters: readonly string[]): string[] {
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}
