import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl';
import { DomainError } from '../../../../shared/domain-error.ts';
import { phoneHistoryMaxBytes } from '../../../../shared/history/history-records.ts';
import { looksLikeChat } from './parse-export.ts';

// Reads what a phone exports: the text of a chat, alone or in a ZIP with the files that were sent in it. Everything stays
// in memory, so an archive has to say beforehand how much it will need, and gets no more.

const inflate = promisify(inflateRaw);
const MB = 1024 * 1024;
export const archiveMaxBytes = 50 * MB;
const ENTRY_LIMIT = 1000;
const CONTENT_LIMIT_BYTES = 100 * MB;
const ENTRY_LIMIT_BYTES = 20 * MB;
/** Chats shrink well, and small files may shrink to nearly nothing. */
const COMPRESSION_LIMIT = 200;
const ALWAYS_ALLOWED_BYTES = MB;

interface HistoryArchive {
  text: string;
  /** The other files, by their paths inside the archive. */
  attachments: Map<string, Buffer>;
}

export async function historyArchive(upload: Buffer, fileName: string): Promise<HistoryArchive> {
  if (upload.length > archiveMaxBytes) throw archiveTooLarge();
  if (/\.txt$/i.test(fileName)) {
    if (upload.length > phoneHistoryMaxBytes)
      throw new DomainError('HISTORY_TEXT_SIZE', 413, 'TXT 超过 20 MB');
    return { text: decodeChatText(upload), attachments: new Map() };
  }
  if (!/\.zip$/i.test(fileName)) {
    throw new DomainError('HISTORY_FILE_TYPE', 422, '仅支持经验证的 WhatsApp 导出 TXT 或 ZIP');
  }
  const attachments = await readEntries(await openZip(upload), upload);
  const [path, bytes] = findChatText(attachments);
  attachments.delete(path);
  return { text: decodeChatText(bytes), attachments };
}

export function archiveTooLarge(): DomainError {
  return new DomainError('HISTORY_ARCHIVE_SIZE', 413, '文件超过 50 MB，请拆分导出');
}

/** UTF-16 with its mark, else UTF-8; a text in another encoding is refused, not guessed. */
export function decodeChatText(bytes: Buffer): string {
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe;
  try {
    return new TextDecoder(isUtf16 ? 'utf-16le' : 'utf-8', { fatal: !isUtf16 }).decode(bytes);
  } catch {
    const message = '文件不是有效 UTF-8 / UTF-16LE 文本，请使用手机原始导出文件';
    throw new DomainError('HISTORY_ENCODING', 422, message);
  }
}

async function openZip(upload: Buffer): Promise<ZipFile> {
  try {
    // The reader would decode the names by rules of its own, and so hide what `checkedPath` looks for.
    return await fromBufferPromise(upload, { decodeStrings: false });
  } catch {
    throw new DomainError('HISTORY_ZIP_INVALID', 422, 'ZIP 无法读取或已损坏');
  }
}

async function readEntries(zip: ZipFile, upload: Buffer): Promise<Map<string, Buffer>> {
  const files = new Map<string, Buffer>();
  let entries = 0;
  let contentBytes = 0;
  try {
    for await (const entry of zip.eachEntry()) {
      const path = checkedPath(entry);
      if (++entries > ENTRY_LIMIT) throw unsafePath();
      if (path.endsWith('/')) continue;
      contentBytes += entry.uncompressedSize;
      checkSize(entry, contentBytes);
      if (files.has(path)) throw unsafe('ZIP 包含重复文件路径');
      files.set(path, await readEntry(zip, entry, upload));
    }
  } catch (error) {
    throw error instanceof DomainError ? error : unsafe('ZIP 结构或校验异常');
  }
  return files;
}

function checkedPath(entry: Entry): string {
  const path = entry.fileNameRaw.toString().replaceAll('\\', '/');
  const isAbsolute = path.startsWith('/') || /^[a-z]:/i.test(path);
  const isLink = ((entry.externalFileAttributes >>> 16) & 0xf000) === 0xa000;
  if (isAbsolute || path.includes('\0') || path.split('/').includes('..') || entry.isEncrypted() || isLink) {
    throw unsafePath();
  }
  return path;
}

function checkSize({ uncompressedSize, compressedSize }: Entry, contentBytes: number): void {
  const allowed = Math.min(
    ENTRY_LIMIT_BYTES,
    Math.max(ALWAYS_ALLOWED_BYTES, COMPRESSION_LIMIT * compressedSize),
  );
  if (contentBytes > CONTENT_LIMIT_BYTES || uncompressedSize > allowed) {
    throw unsafe('ZIP 解压规模、单文件大小或压缩比超过安全限制');
  }
}

/** Unpacks in one piece: what a stream leaves behind could take as much memory again. */
async function readEntry(zip: ZipFile, entry: Entry, upload: Buffer): Promise<Buffer> {
  const { compressionMethod, compressedSize, uncompressedSize } = entry;
  const header = await zip.readLocalFileHeaderPromise(entry, { minimal: true }).catch(() => null);
  if (!header || !entry.canDecodeFileData()) throw unsafe('ZIP 项无法读取');
  const data = upload.subarray(header.fileDataStart, header.fileDataStart + compressedSize);
  // With a byte to spare, since a full piece is followed by another one.
  const limits = { chunkSize: uncompressedSize + 64, maxOutputLength: uncompressedSize + 1 };
  const content = compressionMethod === 0 ? Buffer.from(data) : await inflate(data, limits).catch(() => null);
  if (content?.length !== uncompressedSize) throw unsafe('ZIP 数据读取失败');
  return content;
}

function unsafePath(): DomainError {
  return unsafe('ZIP 包含不安全路径、加密项、链接或超过 1000 项');
}

function unsafe(message: string): DomainError {
  return new DomainError('HISTORY_ZIP_UNSAFE', 422, message);
}

/** The one text that looks like a chat, or else the only text. */
function findChatText(files: ReadonlyMap<string, Buffer>): [path: string, bytes: Buffer] {
  const texts = [...files].filter(([path]) => /\.txt$/i.test(path) && !path.startsWith('__MACOSX/'));
  const chats = texts.filter(([, bytes]) => looksLikeChat(bytes.subarray(0, 8192).toString()));
  const [text, ...others] = chats.length === 1 ? chats : texts;
  if (text && others.length === 0) return text;
  throw new DomainError(
    'HISTORY_ZIP_TEXT',
    422,
    text
      ? 'ZIP 中有多个 TXT，请单独导入对应聊天导出包，避免把不同客户合并'
      : 'ZIP 中没有可识别的 TXT 聊天文件',
  );
}
