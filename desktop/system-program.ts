import { join } from 'node:path';

/** A program of Windows itself, by its full path: a file of that name elsewhere must not take its place. */
export function systemProgram(path: string): string {
  return join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', path);
}
