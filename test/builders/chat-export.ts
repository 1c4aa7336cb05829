import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';

/** A ZIP as a phone makes it; an entry is its path and its content, a directory has none. */
export async function buildZip(
  entries: Record<string, string | Buffer | null>,
  options: { mode?: number; compress?: boolean } = {},
): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [path, content] of Object.entries(entries)) {
    if (content === null) zip.addEmptyDirectory(path);
    else zip.addBuffer(Buffer.from(content), path, options);
  }
  zip.end();
  return buffer(zip.outputStream);
}
