import type { RefusalCode } from './refusal-code.ts';

/** A refusal that the user reads: every store, service and route refuses with it, the API answers it as it stands. */
export class DomainError extends Error {
  override readonly name = 'DomainError';
  readonly code: RefusalCode;
  readonly httpStatus: number;
  /** Facts for the program that reads the answer, beside the message for the person. */
  readonly details: Readonly<Record<string, unknown>> | undefined;

  constructor(
    code: RefusalCode,
    httpStatus: number,
    message: string,
    details?: Readonly<Record<string, unknown>>,
  ) {
    super(message);
    this.code = code;
    this.httpStatus = httpStatus;
    this.details = details;
  }
}
