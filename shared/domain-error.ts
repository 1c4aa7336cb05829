/** A refusal that the user reads: every store, service and route refuses with it, the API answers it as it stands. */
export class DomainError extends Error {
  override readonly name = 'DomainError';
  /** Upper-case words joined by underscores, such as "CONVERSATION_NOT_FOUND". */
  readonly code: string;
  readonly httpStatus: number;
  /** Facts for the program that reads the answer, beside the message for the person. */
  readonly details: Readonly<Record<string, unknown>> | undefined;

  constructor(
    code: string,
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
