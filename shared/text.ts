/** The first `limit` characters as database columns count them, so that no character is split. */
export function cutText(text: string, limit: number): string {
  return text.length <= limit ? text : Array.from(text).slice(0, limit).join('');
}

/** For sorting ids and times: the same order on every machine. */
export function compareCodeUnits(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}

/** Whether the word stands in the text with no letter, digit or underscore of any script beside it. */
export function wholeWord(text: string, word: string): boolean {
  return standsAlone(text, word, '[\\p{L}\\p{Nd}_]');
}

/** Whether the model stands in the text with no Latin letter, digit or hyphen beside it: "A100-B" is no "A100". */
export function modelOccurrence(text: string, model: string): boolean {
  return standsAlone(text, model, modelNeighbour);
}

const modelNeighbour = '[\\p{Script=Latin}\\p{Nd}\\-]';

/** The text with a blank in place of each occurrence of these models and document numbers. */
export function withoutModels(text: string, models: readonly string[]): string {
  const longestFirst = models.filter(Boolean).sort((a, b) => b.length - a.length);
  if (longestFirst.length === 0) return text;
  return text.replace(new RegExp(alone(longestFirst.map(literal).join('|'), modelNeighbour), 'giu'), ' ');
}

/** The text as part of a pattern that finds just this text. */
export function literal(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
}

function standsAlone(text: string, word: string, neighbour: string): boolean {
  return new RegExp(alone(literal(word), neighbour), 'iu').test(text);
}

function alone(pattern: string, neighbour: string): string {
  return `(?<!${neighbour})(?:${pattern})(?!${neighbour})`;
}

/**
 * Takes "12,480.50" from a message, but not "4,38": read as 438 it would be a hundred times the price. "2.000" are two
 * thousand where only whole numbers fit.
 */
export function withoutGroups(text: string, isWhole = false): string {
  if (isWhole && /^[1-9]\d*(\.\d{3})+$/.test(text)) return text.replaceAll('.', '');
  return /^[1-9]\d{0,2}(,\d{3})+(\.\d*)?$/.test(text) ? text.replaceAll(',', '') : text;
}

/** "zeta.example" for any address of that site. */
export const siteOf = (address: string): string | undefined => URL.parse(address)?.host.replace(/^www\./, '');

/** The text of a file. Spreadsheets in China save their tables as GB18030; nothing for what is neither that nor UTF-8. */
export function decodedText(bytes: Uint8Array): string | undefined {
  const text = new TextDecoder().decode(bytes);
  if (!text.includes('\uFFFD')) return text;
  try {
    return new TextDecoder('gb18030', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
