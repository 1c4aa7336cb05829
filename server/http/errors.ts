import type { ErrorRequestHandler, RequestHandler } from 'express';
import type { Logger } from 'pino';
import { z } from 'zod';
import { DomainError } from '../../shared/domain-error.ts';
import type { RefusalCode } from '../../shared/refusal-code.ts';
import { errorTypeOf, hasErrorCode } from '../../tools/error-code.ts';
import { safeRequestPath } from './request-frame.ts';

interface ErrorReply {
  status: number;
  error: string;
  code?: RefusalCode;
  details?: unknown;
}

/** What the plain errors of early stores mean, by their text; the first match counts. New code gives a code instead. */
const meaningByText = [
  ['not found', 404],
  ['not registered', 422],
  ['reserved for the optional official integration phase', 501],
  ['not match', 409],
  ['not connected', 409],
  ['Invalid E.164', 400],
] as const;

const DATABASE_DISK_FULL = '53100';

export const routeNotFound: RequestHandler = () => {
  throw new DomainError('ROUTE_NOT_FOUND', 404, 'Route not found');
};

/** Answers every failure in one form. The text of an unexpected one may hold secrets: it is neither sent nor logged. */
export function errorHandler(logger: Logger): ErrorRequestHandler {
  return (error: unknown, request, response, _next) => {
    const { requestId } = response.locals;
    const expected = expectedReply(error);
    if (!expected) {
      const errorType = errorTypeOf(error);
      const path = safeRequestPath(request);
      logger.error({ requestId, method: request.method, path, errorType }, 'unhandled request error');
    }
    if (response.headersSent) {
      // Only a broken connection tells the caller that the answer is incomplete.
      response.destroy();
      return;
    }
    const { status, ...body } = expected ?? {
      status: 500,
      error: 'Internal server error',
      code: 'INTERNAL_ERROR',
    };
    // A browser would keep "gone" for good, also once the record is restored.
    response
      .status(status)
      .set('cache-control', 'no-store')
      .json({ ...body, requestId });
  };
}

function expectedReply(error: unknown): ErrorReply | null {
  if (!(error instanceof Error)) return null;
  if (error instanceof DomainError) {
    const { httpStatus: status, message, code, details } = error;
    return { status, error: message, code, details };
  }
  if (error instanceof z.ZodError) return { ...invalidRequest, details: z.flattenError(error) };
  if (isOversizedBody(error)) return { status: 413, error: '附件不能超过 25MB', code: 'MEDIA_TOO_LARGE' };
  if (isUnreadableRequest(error)) return invalidRequest;
  if (hasErrorCode(error, 'ENOSPC', 'EDQUOT', DATABASE_DISK_FULL)) {
    return { status: 507, error: '磁盘空间不足，请清理磁盘后重试', code: 'DISK_FULL' };
  }
  const meaning = meaningByText.find(([text]) => error.message.includes(text));
  return meaning ? { status: meaning[1], error: error.message } : null;
}

const invalidRequest: ErrorReply = { status: 400, error: 'Invalid request', code: 'INVALID_REQUEST' };

/** The body parsers' refusal of a body above their limit. */
export function isOversizedBody(error: unknown): boolean {
  return error instanceof Error && 'type' in error && error.type === 'entity.too.large';
}

/** A body that is no JSON or of an unknown encoding, an address that can't be decoded, an upload cut short. */
function isUnreadableRequest(error: Error): boolean {
  return 'status' in error && (error.status === 400 || error.status === 415);
}
