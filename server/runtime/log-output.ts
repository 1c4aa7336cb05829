import { writeSync } from 'node:fs';

const STANDARD_OUTPUT = 1;

/**
 * Where the log's lines go. One that can't be written is lost: the library's own way is to try until it succeeds, so that
 * a full disk would stop the whole server, and hold it at its end.
 */
export const logOutput = {
  write(line: string): void {
    try {
      writeSync(STANDARD_OUTPUT, line);
    } catch {}
  },
};
