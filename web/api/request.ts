import type { z } from 'zod';
import type { Currency } from '../../shared/currencies.ts';
import type { RefusalCode } from '../../shared/refusal-code.ts';
import { webBasePath } from '../../shared/web-paths.ts';
import type { Merged } from '../editing/merge-changes.ts';
import { refusalWords } from './refusal-words.ts';
import { serverRest } from './server-rest.ts';

export const apiRoot = `${webBasePath}/api`;

/** A request that failed. Its message is meant for the user. */
export class ApiError extends Error {
  override readonly name = 'ApiError';
  /** The server's code, or one of the transport's own: those leave open whether the server acted. */
  readonly code: RefusalCode | TransportCode | undefined;
  /** Absent when no whole answer came. */
  readonly status: number | undefined;
  /** False when the server turned a message away before it stored anything. */
  readonly accepted: boolean | undefined;
  /** What the product costs are in, when typed amounts were in another currency. */
  readonly costCurrency: Currency | undefined;

  constructor(
    message: string,
    facts: Partial<Pick<ApiError, 'code' | 'status' | 'accepted' | 'costCurrency' | 'cause'>>,
  ) {
    super(message, { cause: facts.cause });
    this.code = facts.code;
    this.status = facts.status;
    this.accepted = facts.accepted;
    this.costCurrency = facts.costCurrency;
  }
}

/** Whether the request was refused with one of these codes. */
export function isRefusedAs(error: unknown, ...codes: readonly ApiError['code'][]): error is ApiError {
  return error instanceof ApiError && error.code !== undefined && codes.includes(error.code);
}

type TransportCode = keyof typeof transportFailures;

const transportFailures = {
  REQUEST_TIMEOUT: '请求超时，尚未确认操作结果；请重试同一次操作，已填写内容保留。',
  NETWORK_UNAVAILABLE: '连接中断，未能确认操作结果。请检查软件服务或网络后重试；已填写内容保留。',
  RESPONSE_INTERRUPTED: '响应中断，尚未确认操作结果；请保留输入并重试同一次操作。',
};

function transportFailure(code: TransportCode, cause: unknown): ApiError {
  return new ApiError(transportFailures[code], { code, cause });
}

const statusTexts: Partial<Record<number, string>> = {
  401: '登录状态已失效，请重新登录',
  403: '没有权限进行此操作',
  404: '记录不存在或已被移除',
  408: '请求超时，请保留当前内容后重试',
  503: '软件服务暂不可用，请稍后重试',
};

/** The writes whose lost answer matters most: after this long the user may ask for the same one again. */
const limitedWrites = /\/(convert|convert-preview|delete-local)$/;
const WRITE_LIMIT_MS = 30_000;

interface RequestOptions extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>;
}

/**
 * Asks the API server; `path` begins after "/api". Gives the answer's JSON, or nothing for an empty one. A request
 * that the caller cancels fails with the cancellation itself, everything else with an `ApiError`.
 */
export async function request<Answer = void>(path: string, options: RequestOptions = {}): Promise<Answer> {
  const resting = serverRest();
  if (resting) await resting;
  try {
    return await ask<Answer>(path, options);
  } catch (error) {
    // The browser sends a few requests at a time: one that waited for its turn may have met a server that rests by now.
    const rest = serverRest();
    const isReading = !options.method || options.method === 'GET';
    if (!rest || !isReading || options.signal?.aborted) throw error;
    await rest;
    return ask<Answer>(path, options);
  }
}

async function ask<Answer>(path: string, options: RequestOptions): Promise<Answer> {
  const limit = !options.signal && limitedWrites.test(path) ? AbortSignal.timeout(WRITE_LIMIT_MS) : undefined;
  let response: Response;
  try {
    response = await fetch(apiRoot + path, {
      ...options,
      headers: { 'content-type': 'application/json', ...options.headers },
      signal: options.signal ?? limit ?? null,
    });
  } catch (error) {
    if (options.signal?.aborted) throw error;
    throw transportFailure(limit?.aborted ? 'REQUEST_TIMEOUT' : 'NETWORK_UNAVAILABLE', error);
  }
  if (!response.ok) throw await refusal(response);
  if (response.status === 204) return undefined as Answer;
  try {
    return await response.json();
  } catch (error) {
    if (options.signal?.aborted) throw error;
    throw transportFailure('RESPONSE_INTERRUPTED', error);
  }
}

/** The one error form of the server; an answer in another form gets the words for its status. */
async function refusal(response: Response): Promise<ApiError> {
  const body = (await response.json().catch(() => null)) as {
    error?: string;
    code?: RefusalCode;
    details?: Partial<Pick<ApiError, 'accepted' | 'costCurrency'>>;
  } | null;
  const { status } = response;
  const message = refusalWords(body) ?? statusTexts[status] ?? `操作未完成（${status}），请重试`;
  const { accepted, costCurrency } = body?.details ?? {};
  return new ApiError(message, { code: body?.code, status, accepted, costCurrency });
}

declare const schema: unique symbol;
/** What a route takes, by the schema that the server reads it with. */
export type InputOf<Schema extends z.ZodType> = z.input<Schema> & { readonly [schema]?: Schema };

/** The same for what no form had read before: a choice, a key, or a record whose server refuses to write over a later one. */
export type FreshInputOf<Schema extends z.ZodType> = z.input<Schema>;

/**
 * The body names its schema, `withJson<typeof pairingSchema>('POST', { phone })`, or is an `InputOf` that was handed in. To
 * change what is there already that has to be merged: a form would send back what it had read.
 */
export function withJson<Schema extends z.ZodType = never>(
  method: 'POST',
  body: z.input<Schema>,
): RequestOptions;
export function withJson<Schema extends z.ZodType = never>(
  method: 'PUT' | 'PATCH',
  body: z.input<Schema> & { readonly [schema]?: never },
): RequestOptions;
export function withJson<Schema extends z.ZodType>(method: 'POST', body: InputOf<Schema>): RequestOptions;
export function withJson<Schema extends z.ZodType>(
  method: 'POST' | 'PUT' | 'PATCH',
  body: Merged<InputOf<Schema>>,
): RequestOptions;
export function withJson(method: string, body: unknown): RequestOptions {
  return { method, body: JSON.stringify(body) };
}

export function withFile(file: File): RequestOptions {
  return {
    method: 'POST',
    headers: { 'content-type': 'application/octet-stream', 'x-file-name': encodeURIComponent(file.name) },
    body: file,
  };
}
