import { createReadStream, createWriteStream } from 'node:fs';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { ZipFile } from 'yazl';
import type { BackupManifest } from './backup-manifest.ts';
import type { SourceFile } from './package-contents.ts';

const FOLDER_MODE = 0o40_755;
const AHEAD = 16;
const FILE_MODE = 0o100_600;
/** Packed already: another try takes most of a backup's time, and saves nothing. */
const packedFile = /\.(?:jpe?g|png|webp|mp4|ogg|pdf|zip)$/i;

/** Writes a new ZIP file: the folders, the files and, last, the manifest. `onShare` hears how far it has come. */
export async function writePackage(
  archive: string,
  manifest: BackupManifest,
  files: readonly SourceFile[],
  onShare: (share: number) => void,
): Promise<void> {
  const zip = new ZipFile();
  // Ends everything at once, so that no file stays open behind a failure.
  const stop = new AbortController();
  const fail = (error: unknown) => stop.abort(error);
  zip.on('error', fail);

  onShare(0);
  const entries = manifest.directories.length + files.length + 1;
  const mtime = new Date(manifest.createdAt);
  const open = readAhead(files, (path) => createReadStream(path, { signal: stop.signal }).on('error', fail));
  for (const name of manifest.directories) zip.addEmptyDirectory(name, { mode: FOLDER_MODE, mtime });
  for (const [index, { name, size }] of files.entries()) {
    const options = { size, mode: FILE_MODE, mtime, compress: !packedFile.test(name) };
    zip.addReadStreamLazy(name, options, (add) => {
      onShare((manifest.directories.length + index) / entries);
      add(null, open(index));
    });
  }
  zip.addBuffer(Buffer.from(JSON.stringify(manifest)), 'backup.json', { mode: FILE_MODE, mtime });
  zip.end();

  const target = createWriteStream(archive, { flags: 'wx', mode: 0o600, flush: true });
  try {
    await pipeline(zip.outputStream, target, { signal: stop.signal });
    onShare(1);
  } catch (error) {
    throw stop.signal.aborted ? stop.signal.reason : error;
  } finally {
    stop.abort();
  }
}

/** Most files are small: their first bytes are read while those before them are packed. */
function readAhead(
  files: readonly SourceFile[],
  open: (path: string) => Readable,
): (index: number) => Readable {
  const opened = new Map<number, Readable>();
  let next = 0;
  return (index) => {
    for (; next < files.length && next <= index + AHEAD; next++) {
      const bytes = open(files[next]?.path ?? '');
      bytes.read(0);
      opened.set(next, bytes);
    }
    const bytes = opened.get(index);
    if (!bytes) throw new Error('Every file is packed once, in its order');
    opened.delete(index);
    return bytes;
  };
}
