import { writeSync } from 'node:fs';
import type { LoggerOptions } from 'pino';
import { errorTypeOf } from '../../tools/error-code.ts';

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

const secretFields = [
  'authorization',
  'cookie',
  'accessToken',
  'apiKey',
  'appSecret',
  'verifyToken',
  'qrDataUrl',
  'body',
];

/** What the log never tells. Errors of databases carry the failed statement with its values: what customers wrote. */
export const discreet = {
  redact: { paths: secretFields, censor: '[Redacted]' },
  serializers: { err: (error) => ({ type: errorTypeOf(error), code: error?.code }) },
} satisfies LoggerOptions;
