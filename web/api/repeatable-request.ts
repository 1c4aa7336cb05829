import { ApiError, isRefusedAs } from './request.ts';

/**
 * Names a write, so that the server does it once however often its answer is lost. Repeating the same content keeps
 * the name; new content is a new write.
 */
export class RepeatableRequest {
  #id: string | undefined;
  #content: string | undefined;

  idFor(content: unknown): string {
    const text = JSON.stringify(content);
    if (!this.#id || text !== this.#content) {
      this.#id = crypto.randomUUID();
      this.#content = text;
    }
    return this.#id;
  }

  /** The content with its name. */
  named<Content extends object>(content: Content): Content & { requestId: string } {
    return { ...content, requestId: this.idFor(content) };
  }

  /** After an answer that settles the write, the next one is new even with the same content. */
  forget(): void {
    this.#id = undefined;
  }
}

const transportCodes = ['REQUEST_TIMEOUT', 'NETWORK_UNAVAILABLE', 'RESPONSE_INTERRUPTED'] as const;

/** Whether the write may have happened although it failed. */
export function isOutcomeUnknown(error: unknown): boolean {
  if (!(error instanceof ApiError)) return false;
  const { status = 0 } = error;
  return isRefusedAs(error, ...transportCodes, 'SEND_UNKNOWN') || status === 408 || status >= 500;
}

/** Whether the server went away in the middle, such as for a restart: its own failures have a code. */
export function isCutOff(error: unknown): boolean {
  if (!(error instanceof ApiError)) return false;
  const { code, status = 0 } = error;
  return isRefusedAs(error, ...transportCodes) || (status >= 502 && !code);
}
