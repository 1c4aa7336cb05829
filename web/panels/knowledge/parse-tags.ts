/** What was typed into a field for tags, parted by commas of either script. */
export function parseTags(text: string): string[] {
  return text
    .split(/[，,]/)
    .map((tag) => tag.trim())
    .filter(Boolean);
}
