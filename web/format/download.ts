/** Saves the text as it is: a byte-order mark must already be in it. */
export function downloadCsv(text: string, fileName: string): void {
  download(text, 'text/csv;charset=utf-8', fileName);
}

export function downloadJson(content: unknown, fileName: string): void {
  download(JSON.stringify(content, null, 2), 'application/json', fileName);
}

function download(text: string, type: string, fileName: string): void {
  const address = URL.createObjectURL(new Blob([text], { type }));
  const link = document.createElement('a');
  link.href = address;
  link.download = fileName;
  link.click();
  // The browser reads the address only after the click.
  setTimeout(() => URL.revokeObjectURL(address), 1000);
}
