import express, { type RequestHandler } from 'express';
import type { DomainError } from '../../shared/domain-error.ts';
import { isOversizedBody } from './errors.ts';

/**
 * Reads an upload as bytes; without `types` whatever it is, since browsers name no type for files they don't know.
 * A body above the limit gets the route's own refusal, else the server's.
 */
export function rawBody(options: {
  types?: string | string[];
  limit: number;
  refusal?: DomainError;
}): RequestHandler {
  const { types = () => true, limit, refusal } = options;
  const read = express.raw({ type: types, limit });
  return (request, response, next) => {
    read(request, response, (error?: unknown) => next(refusal && isOversizedBody(error) ? refusal : error));
  };
}
