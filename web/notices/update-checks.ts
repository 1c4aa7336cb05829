import type { UpdateStatus } from '../../shared/operations/update-status.ts';
import { readStored, writeStored } from '../browser-storage.ts';

const FIRST_CHECK_MS = 30_000;
const CHECK_EVERY_MS = 24 * 60 * 60 * 1000;
const storageKey = 'vorn.skipped-update-version';

/** Checks for a new version soon after the start and then once a day; a check that fails is nobody's trouble. */
export function scheduleUpdateChecks(
  check: () => Promise<UpdateStatus>,
  onResult: (result: UpdateStatus) => void,
): () => void {
  let isStopped = false;
  async function checkNow() {
    const result = await check().catch(() => undefined);
    if (result && result.state !== 'error' && !isStopped) onResult(result);
  }
  let timer = setTimeout(() => {
    checkNow();
    timer = setInterval(checkNow, CHECK_EVERY_MS);
  }, FIRST_CHECK_MS);
  return () => {
    isStopped = true;
    clearTimeout(timer);
  };
}

/** The version that the user does not want to hear of again. */
export function skippedUpdateVersion(): string | undefined {
  const version = readStored(storageKey);
  return version && /^\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?$/.test(version) ? version : undefined;
}

/** Says whether the browser kept it. A version that must be installed can't be skipped. */
export function skipUpdateVersion({ manifest }: UpdateStatus): boolean {
  return manifest !== undefined && !manifest.mandatory && writeStored(storageKey, manifest.version);
}

export function shouldShowUpdate(
  status: UpdateStatus | undefined,
  skippedVersion: string | undefined,
): boolean {
  if (status?.state !== 'available' || !status.manifest) return false;
  return status.manifest.mandatory || status.manifest.version !== skippedVersion;
}
