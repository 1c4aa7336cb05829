const byteOrderMark = '\uFEFF';

/** A cell that a spreadsheet shows as text: one that looks like a formula gets an apostrophe in front. */
function csvCell(value: unknown): string {
  const text = String(value ?? '');
  const harmless = /^\s*[=+\-@]/.test(text) ? `'${text}` : text;
  return `"${harmless.replaceAll('"', '""')}"`;
}

/** A whole file, which spreadsheet programs read as UTF-8. */
export function csvDocument(rows: readonly (readonly unknown[])[]): string {
  return byteOrderMark + rows.map((row) => row.map(csvCell).join(',')).join('\r\n');
}
