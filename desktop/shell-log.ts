import { appendFileSync } from 'node:fs';
import { join } from 'node:path';

export type ShellLog = (message: string) => void;

/**
 * Writes to the log of the data root. While `dataRoot` gives none, lines are dropped: it is not known yet, or its files
 * are being replaced.
 */
export function createShellLog(dataRoot: () => string | undefined): ShellLog {
  return (message) => {
    const root = dataRoot();
    if (root === undefined) return;
    try {
      // Written at once, so that the last line before the end of the program is there too.
      appendFileSync(join(root, '.data/logs/shell.log'), `${new Date().toISOString()} ${message}\n`, {
        mode: 0o600,
      });
    } catch {}
  };
}
