import { createHash } from 'node:crypto';
import { rm, stat } from 'node:fs/promises';
import { isAbsolute, relative, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { type Dispatcher, fetch } from 'undici';
import { writeFileAtomically } from '../../../tools/files/atomic-file.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { Repository } from '../../db/repository.ts';
import { isProxiedHost } from '../../network/proxy-service.ts';
import { readBytes } from '../../network/read-body.ts';
import type { Picture } from '../../providers/whatsapp-web/sessions.ts';

const DAY_MS = 86_400_000;
const PICTURE_LIFE_MS = 7 * DAY_MS;
const ABSENCE_LIFE_MS = DAY_MS;
const MAX_PICTURE_BYTES = 2 * 1024 * 1024;
const DOWNLOAD_LIMIT_MS = 8000;
const PICTURE_HOSTS = ['whatsapp.net', 'whatsapp.com', 'fbcdn.net'];

const isPersonalAddress = /^[\w:+.-]+@(?:s\.whatsapp\.net|lid)$/;

/** Local copies of profile pictures. Pages see only these; WhatsApp is asked for one picture at a time. */
export class ContactAvatars {
  readonly #repository: Repository;
  readonly #folder: string;
  readonly #now: () => number;
  readonly #queue = new TaskChains();
  readonly #closing = new AbortController();
  #current: { accountId: string; refresh: Promise<void> } | undefined;

  constructor(needs: { repository: Repository; folder: string; now?: () => number }) {
    this.#repository = needs.repository;
    this.#folder = resolve(needs.folder);
    this.#now = needs.now ?? Date.now;
  }

  schedule(picture: Picture): void {
    if (!picture.owner || this.#closing.signal.aborted || !isPersonalAddress.test(picture.jid)) return;
    void this.#queue
      .run('pictures', () => {
        const refresh = this.#refresh(picture);
        this.#current = { accountId: picture.accountId, refresh };
        return refresh;
      })
      // Only storage can fail here, and the next look at the picture tries again.
      .catch(() => {});
  }

  /** The copy's path, or null when there is none for this owner. */
  async localPath(owner: string, accountId: string, jid: string): Promise<string | null> {
    if (!owner || !(await this.#repository.getAccount(owner, accountId))) return null;
    const entry = await this.#repository.getAvatarCache(owner, accountId, jid);
    if (!entry?.storageKey || !(await this.fileExists(entry.storageKey))) return null;
    return this.resolve(entry.storageKey);
  }

  /** Refuses a key that leads out of the folder. */
  resolve(storageKey: string): string {
    const path = resolve(this.#folder, storageKey);
    const inside = relative(this.#folder, path);
    if (inside === '' || inside.startsWith('..') || isAbsolute(inside)) {
      throw new Error('Invalid avatar path');
    }
    return path;
  }

  async fileExists(storageKey: string): Promise<boolean> {
    try {
      return (await stat(this.resolve(storageKey))).isFile();
    } catch {
      return false;
    }
  }

  async removeStored(storageKey: string): Promise<void> {
    await rm(this.resolve(storageKey), { force: true });
  }

  /** For an account that is offline and about to be removed: once this has ended, nothing is stored for it. */
  async forgetAccount(accountId: string): Promise<void> {
    if (this.#current?.accountId === accountId) await this.#current.refresh.catch(() => {});
  }

  async close(): Promise<void> {
    this.#closing.abort();
    await this.#queue.idle();
  }

  async #refresh(picture: Picture): Promise<void> {
    const { owner, accountId, jid, changed, onUpdated } = picture;
    // Whenever an account comes online all its contacts are looked through, and other requests want their turn.
    await setImmediate();
    if (!this.#isAskable(picture) || (!changed && (await this.#isFresh(picture)))) return;
    // Addresses of pictures are signed, so no failure is logged. It also stands for a picture that is hidden from us.
    const storageKey = await this.#fetch(picture).catch(() => null);
    if (!this.#isAskable(picture) || !(await this.#repository.getAccount(owner, accountId))) return;
    await this.#repository.saveAvatarCache(owner, accountId, jid, storageKey);
    onUpdated();
  }

  #isAskable({ isOnline }: Picture): boolean {
    return !this.#closing.signal.aborted && isOnline();
  }

  async #isFresh({ owner, accountId, jid }: Picture): Promise<boolean> {
    const entry = await this.#repository.getAvatarCache(owner, accountId, jid);
    if (!entry) return false;
    const age = this.#now() - Date.parse(entry.checkedAt);
    if (entry.storageKey === null) return age < ABSENCE_LIFE_MS;
    return age < PICTURE_LIFE_MS && (await this.fileExists(entry.storageKey));
  }

  async #fetch({ owner, accountId, jid, lookup, dispatcher }: Picture): Promise<string | null> {
    const stopped = Promise.withResolvers<never>();
    this.#closing.signal.addEventListener('abort', stopped.reject, { once: true });
    const url = await Promise.race([lookup(), stopped.promise]).finally(() =>
      this.#closing.signal.removeEventListener('abort', stopped.reject),
    );
    if (!url) return null;
    if (!url.startsWith('https:') || !isProxiedHost(url, PICTURE_HOSTS)) {
      throw new Error('Unexpected avatar host');
    }
    const bytes = await this.#download(url, dispatcher);
    if (bytes.subarray(0, 3).toString('hex') !== 'ffd8ff') throw new Error('Avatar must be JPEG');
    const storageKey = `${digest(owner)}/${digest(accountId)}/${encodeURIComponent(jid)}.jpg`;
    await writeFileAtomically(this.resolve(storageKey), bytes);
    return storageKey;
  }

  async #download(url: string, dispatcher: Dispatcher): Promise<Buffer> {
    const signal = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(DOWNLOAD_LIMIT_MS)]);
    const response = await fetch(url, { dispatcher, signal, redirect: 'manual' });
    if (response.status === 200) {
      return readBytes(response, MAX_PICTURE_BYTES, new Error('Avatar too large'));
    }
    await response.body?.cancel();
    throw new Error('Avatar unavailable');
  }
}

function digest(id: string): string {
  return createHash('sha256').update(id).digest('hex').slice(0, 32);
}
