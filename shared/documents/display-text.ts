/** Chinese and Latin writing stand a blank apart. Only for drawing: stored texts stay as they were typed. */
export function documentDisplayText(text: string): string {
  return text
    .normalize('NFC')
    .replace(/(?<=\p{Script=Han})(?=[A-Za-z0-9])/gu, ' ')
    .replace(/(?<=[A-Za-z0-9%])(?=\p{Script=Han})/gu, ' ');
}
