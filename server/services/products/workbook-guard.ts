import type { Readable } from 'node:stream';
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl';
import { DomainError } from '../../../shared/domain-error.ts';
import { tableRefused } from './table-limits.ts';

const SMALLEST_ZIP = 22;
const MAX_ENTRIES = 2000;
const MAX_CONTENT = 50 * 1024 * 1024;

/** The files of a workbook by their paths. Each can be read as a stream. */
export type WorkbookFiles = ReadonlyMap<string, () => Promise<Readable>>;

/** Opens a workbook that is neither encrypted nor larger inside than it may be, whatever it says of itself. */
export async function openWorkbook(bytes: Buffer): Promise<WorkbookFiles> {
  if (bytes.length < SMALLEST_ZIP) throw tableRefused('XLSX 文件为空或已损坏');
  const zip = await fromBufferPromise(bytes, { validateEntrySizes: false }).catch(() => {
    throw tableRefused('不是有效的 XLSX 文件');
  });
  if (zip.entryCount > MAX_ENTRIES) throw tableRefused('工作簿过大，请拆成较小的产品表');
  try {
    const entries = await claimedEntries(zip);
    await measure(zip, entries);
    return new Map(entries.map((entry) => [entry.fileName, () => zip.openReadStreamPromise(entry)]));
  } catch (error) {
    throw error instanceof DomainError ? error : tableRefused('XLSX 文件已损坏');
  }
}

async function claimedEntries(zip: ZipFile): Promise<Entry[]> {
  const entries: Entry[] = [];
  let claimed = 0;
  for await (const entry of zip.eachEntry()) {
    claimed += entry.uncompressedSize;
    if (entry.isEncrypted() || claimed > MAX_CONTENT) throw tooMuchInside();
    entries.push(entry);
  }
  return entries;
}

/** The sizes above are the file's own words: a few hundred kilobytes can unpack to gigabytes. */
async function measure(zip: ZipFile, entries: Entry[]): Promise<void> {
  let size = 0;
  for (const entry of entries) {
    for await (const chunk of await zip.openReadStreamPromise(entry)) {
      size += chunk.length;
      if (size > MAX_CONTENT) throw tooMuchInside();
    }
  }
}

function tooMuchInside(): DomainError {
  return tableRefused('不支持加密文件或解压后超过 50 MB 的工作簿');
}
