const minute = /\d{4}-\d{2}-\d{2}-\d{4}/.source;

/** Names of packages, for instance "2026-01-05-0907.zip". A second one in the same minute ends in "-1". */
export const packageName = new RegExp(`^(?:pre-restore-)?${minute}(?:-\\d+)?\\.zip$`);

/** Names of packages that are being written. */
export const partialName = new RegExp(
  `^(?:pre-restore-)?${minute}(?:-\\d+)?\\.zip\\.[0-9a-f-]{36}\\.partial$`,
);

export const directoryBackupName = new RegExp(`^${minute}$`);

export const PRE_RESTORE_PREFIX = 'pre-restore-';

/** The user's own time as "YYYY-MM-DD-HHmm". */
export function minuteName(time: Date): string {
  const part = (value: number) => String(value).padStart(2, '0');
  const day = `${String(time.getFullYear()).padStart(4, '0')}-${part(time.getMonth() + 1)}-${part(time.getDate())}`;
  return `${day}-${part(time.getHours())}${part(time.getMinutes())}`;
}
