import { createHash, randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { DomainError } from '../../../shared/domain-error.ts';
import type { RefusalCode } from '../../../shared/refusal-code.ts';

/** The name that an upload was sent under, or the refusal `code`. It never becomes a path. */
export function readUploadName(header: string | undefined, code: RefusalCode): string {
  let name = '';
  try {
    name = decodeURIComponent(header ?? '');
  } catch {
    // Refused below, as an empty one is.
  }
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is looked for
  if (!name || name.length > 255 || /[/\\\u0000-\u001f]/.test(name)) {
    throw new DomainError(code, 400, '文件名无效');
  }
  return name;
}

export function ownerFolder(owner: string): string {
  return createHash('sha256').update(owner).digest('hex');
}

/**
 * Keeps an upload under a name of our own in the owner's folder, and gives `note` the key of the file. When the note
 * fails, nobody would find the file: it goes again.
 */
export async function storeOwnerUpload<Noted>(
  upload: { folder: string; owner: string; fileName: string; bytes: Buffer },
  note: (storageKey: string) => Promise<Noted>,
): Promise<Noted> {
  const { folder, owner, fileName, bytes } = upload;
  const storageKey = `${ownerFolder(owner)}/${randomUUID()}${extname(fileName).toLowerCase()}`;
  const path = join(folder, storageKey);
  await mkdir(join(folder, ownerFolder(owner)), { recursive: true, mode: 0o700 });
  try {
    await writeFile(path, bytes, { flag: 'wx', mode: 0o600, flush: true });
    return await note(storageKey);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}
