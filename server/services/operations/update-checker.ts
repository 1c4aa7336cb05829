import {
  type UpdateManifest,
  type UpdateStatus,
  updateManifestSchema,
} from '../../../shared/operations/update-status.ts';
import { readJson } from '../../network/read-body.ts';
import type { OperationSettingsStore } from './operation-settings-store.ts';

const MANIFEST_LIMIT_BYTES = 128 * 1024;

interface UpdateCheckerNeeds {
  settings: OperationSettingsStore;
  currentVersion: string;
  log: (line: string) => void;
  now: () => number;
  limitMs?: number;
}

/** Compares the running version with the one in the owner's feed, when asked to. */
export class UpdateChecker {
  readonly #needs: UpdateCheckerNeeds;
  readonly #results = new Map<string, UpdateStatus>();
  readonly #running = new Map<string, Promise<UpdateStatus>>();

  constructor(needs: UpdateCheckerNeeds) {
    this.#needs = needs;
  }

  status(owner: string): UpdateStatus {
    const result = this.#results.get(owner);
    if (result) return result;
    const { updateFeedUrl } = this.#needs.settings.settings(owner);
    return this.#unconfigured(updateFeedUrl ? '尚未检查更新' : '未配置版本清单地址，自动检查已跳过');
  }

  /** Forgets what an earlier feed said, also when its answer is still to come. */
  clear(owner: string): void {
    this.#results.delete(owner);
    this.#running.delete(owner);
  }

  /** Calls during a check get its result. */
  async check(owner: string): Promise<UpdateStatus> {
    const running = this.#running.get(owner);
    if (running) return running;
    const { updateFeedUrl } = this.#needs.settings.settings(owner);
    if (!updateFeedUrl) {
      const skipped = this.#unconfigured('未配置版本清单地址，已跳过检查');
      this.#results.set(owner, skipped);
      return skipped;
    }
    const check = this.#ask(updateFeedUrl);
    this.#running.set(owner, check);
    const result = await check;
    if (this.#running.get(owner) === check) {
      this.#running.delete(owner);
      this.#results.set(owner, result);
    }
    return result;
  }

  /** Never fails: a feed that can't be read is a result too. */
  async #ask(feedUrl: string): Promise<UpdateStatus> {
    const { currentVersion, log, now, limitMs = 8000 } = this.#needs;
    const manifest = await fetchManifest(feedUrl, limitMs).catch(() => null);
    const checkedAt = new Date(now()).toISOString();
    if (!manifest) {
      log('update check failed: network or invalid manifest');
      const message = '检查更新失败，请检查清单地址、网络或清单格式';
      return { state: 'error', currentVersion, checkedAt, message };
    }
    return newerVersion(manifest.version, currentVersion)
      ? { state: 'available', currentVersion, checkedAt, manifest, message: `有新版本 ${manifest.version}` }
      : { state: 'latest', currentVersion, checkedAt, manifest, message: '当前已是最新版本' };
  }

  #unconfigured(message: string): UpdateStatus {
    return { state: 'unconfigured', currentVersion: this.#needs.currentVersion, message };
  }
}

async function fetchManifest(feedUrl: string, limitMs: number): Promise<UpdateManifest> {
  // `fetch` itself refuses an address with a user name or password.
  const response = await fetch(feedUrl, {
    headers: { accept: 'application/json' },
    redirect: 'error',
    signal: AbortSignal.timeout(limitMs),
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error('The feed has no manifest');
  }
  const manifest = await readJson(response, MANIFEST_LIMIT_BYTES, new Error('The manifest is too large'));
  return updateManifestSchema.parse(manifest);
}

/** A release is newer than its own pre-releases; these have no order among themselves. */
export function newerVersion(incoming: string, current: string): boolean {
  const [newPieces, oldPieces] = [incoming.split(/[.-]/), current.split(/[.-]/)];
  for (const index of [0, 1, 2]) {
    const difference = Number(newPieces[index]) - Number(oldPieces[index]);
    if (difference !== 0) return difference > 0;
  }
  return newPieces.length === 3 && oldPieces.length > 3;
}
