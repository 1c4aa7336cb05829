import type { Request, RequestHandler, Response } from 'express';

/** An asynchronous handler, whose failure reaches the error handler. */
export function asyncRoute(
  handler: (request: Request, response: Response) => Promise<unknown>,
): RequestHandler {
  return async (request, response) => {
    await handler(request, response);
  };
}

/** A path parameter as one text. */
export function routeParam(value: string | string[] | undefined): string {
  return (Array.isArray(value) ? value[0] : value) ?? '';
}
