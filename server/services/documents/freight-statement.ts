interface StatedLine {
  model: string;
  /** What this line's price says of freight. */
  statement: string;
}

const MOST_CHARACTERS = 2000;

/** What a document says of freight: once where all lines agree, else for each model. */
export function documentFreightStatement(lines: readonly StatedLine[]): string {
  const statements = Map.groupBy(lines, ({ statement }) => statement);
  if (statements.size <= 1) return lines[0]?.statement ?? '';
  const text = lines.map(({ model, statement }) => `${model}: ${statement}`).join('\n');
  if (text.length <= MOST_CHARACTERS) return text;
  // A long quotation would not fit: models that have the same statement share it.
  return Array.from(
    statements,
    ([statement, alike]) => `${alike.map(({ model }) => model).join(', ')}: ${statement}`,
  ).join('\n');
}
