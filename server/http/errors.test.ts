import { createServer } from 'node:http';
import express from 'express';
import { pino } from 'pino';
import { expect, test } from 'vitest';
import { z } from 'zod';
import { DomainError } from '../../shared/domain-error.ts';
import { serve } from '../../test/builders/loopback-server.ts';
import { errorHandler, routeNotFound } from './errors.ts';
import { rawBody } from './raw-body.ts';
import { jsonBody, requestFrame } from './request-frame.ts';
import { asyncRoute, routeParam } from './route.ts';

const MB = 1024 * 1024;
const json = { 'content-type': 'application/json' };

async function startServer(failure?: unknown) {
  const log: Record<string, unknown>[] = [];
  const logger = pino({ base: null }, { write: (line: string) => log.push(JSON.parse(line)) });
  const app = express();
  app.use(requestFrame({ logger, webOrigin: 'https://quorvel.example' }), jsonBody);
  const contacts = express.Router();
  contacts.get(
    '/:id',
    asyncRoute(async (request, response) => {
      if (routeParam(request.params.id) === 'half') response.write('half an answer');
      throw failure;
    }),
  );
  contacts.post('/', (request, response) => {
    response.json(z.strictObject({ phone: z.string() }).parse(request.body));
  });
  app.use('/api/v1/contacts', contacts);
  const refusal = new DomainError('HISTORY_ARCHIVE_SIZE', 413, '文件超过 50 MB，请拆分导出');
  const countBytes = asyncRoute(async (request, response) => response.json({ bytes: request.body.length }));
  app.post('/archive', rawBody({ types: 'application/octet-stream', limit: 3 * MB, refusal }), countBytes);
  app.post('/api/v1/conversations/:id/media', rawBody({ limit: 3 * MB }), countBytes);
  app.use(routeNotFound, errorHandler(logger));
  return { url: await serve(createServer(app)), log };
}

test.each([
  [
    new DomainError('SEND_PAUSED', 503, '发送服务已暂停', { accepted: false }),
    503,
    { error: '发送服务已暂停', code: 'SEND_PAUSED', details: { accepted: false } },
  ],
  [new Error('Message not found'), 404, { error: 'Message not found' }],
  [new Error('Account is not connected'), 409, { error: 'Account is not connected' }],
  [
    new Error('connect ECONNREFUSED db.internal'),
    500,
    { error: 'Internal server error', code: 'INTERNAL_ERROR' },
  ],
  [
    Object.assign(new Error('could not extend file "base/5/16385"'), { code: '53100' }),
    507,
    { error: '磁盘空间不足，请清理磁盘后重试', code: 'DISK_FULL' },
  ],
  ['a text', 500, { error: 'Internal server error', code: 'INTERNAL_ERROR' }],
])('answers %s with %i', async (failure, status, body) => {
  const { url, log } = await startServer(failure);
  const response = await fetch(`${url}/api/v1/contacts/7?token=x`, { headers: { 'x-request-id': 'page-1' } });
  expect(response.status).toBe(status);
  expect(await response.json()).toEqual({ ...body, requestId: 'page-1' });
  const problems = log.filter((line) => line.msg === 'unhandled request error');
  expect(problems).toHaveLength(status === 500 ? 1 : 0);
  expect(JSON.stringify(log)).not.toMatch(/db\.internal|token=x/);
});

test('answers bad requests in the same form', async () => {
  const { url } = await startServer();
  const post = async (path: string, body: string | Buffer, headers = {}) => {
    const response = await fetch(url + path, { method: 'POST', body, headers });
    const { requestId, ...answer } = (await response.json()) as { requestId: string };
    expect(requestId).toBe(response.headers.get('x-request-id') ?? 'none');
    return [response.status, answer];
  };
  const invalid = { error: 'Invalid request', code: 'INVALID_REQUEST' };
  const tooLarge = { error: '附件不能超过 25MB', code: 'MEDIA_TOO_LARGE' };
  const contacts = '/api/v1/contacts';

  expect(await post(contacts, '{"phone":7}', json)).toEqual([
    400,
    { ...invalid, details: { formErrors: [], fieldErrors: { phone: [expect.any(String)] } } },
  ]);
  expect(await post(contacts, '{"phone": not found}', json)).toEqual([400, invalid]);
  expect(await post(contacts, '{}', { ...json, 'content-encoding': 'rot13' })).toEqual([400, invalid]);
  expect(await post(contacts, JSON.stringify({ phone: 'x'.repeat(3 * MB) }), json)).toEqual([413, tooLarge]);
  expect(await post('/api/v1/conversations/7/media', Buffer.alloc(3 * MB + 1))).toEqual([413, tooLarge]);
  expect(
    await post('/archive', Buffer.alloc(3 * MB + 1), { 'content-type': 'application/octet-stream' }),
  ).toEqual([413, { error: '文件超过 50 MB，请拆分导出', code: 'HISTORY_ARCHIVE_SIZE' }]);
  expect(await post('/api/v2', '')).toEqual([404, { error: 'Route not found', code: 'ROUTE_NOT_FOUND' }]);
});

test('takes every attachment as bytes, JSON files and files of no known type too', async () => {
  const { url } = await startServer();
  for (const headers of [json, undefined]) {
    const body = Buffer.from('{"a":1}');
    const response = await fetch(`${url}/api/v1/conversations/7/media`, {
      method: 'POST',
      body,
      ...(headers && { headers }),
    });
    expect(await response.json()).toEqual({ bytes: 7 });
  }
});

test('breaks the connection when an answer fails half-way', async () => {
  const { url, log } = await startServer(new Error('disk'));
  await expect(fetch(`${url}/api/v1/contacts/half`).then((response) => response.text())).rejects.toThrow();
  expect(log).toMatchObject([{ msg: 'unhandled request error', path: '/:id', errorType: 'Error' }]);
});

test('names each request and logs it without its secrets', async () => {
  const { url, log } = await startServer(new Error('Contact not found'));
  const idOf = async (path: string, id: string) =>
    (await fetch(url + path, { headers: { 'x-request-id': id } })).headers.get('x-request-id');
  expect(await idOf('/api/v1/contacts/7', ' a.b_c:d-1 ')).toBe('a.b_c:d-1');
  expect(await idOf('/api/webhooks/meta/s3cret?hub.mode=subscribe', 'two words')).toMatch(/^[0-9a-f-]{36}$/);
  expect(await idOf('/elsewhere?code=s3cret', 'x'.repeat(101))).toMatch(/^[0-9a-f-]{36}$/);
  expect(log).toMatchObject(
    ['/:id', '/api/webhooks/meta/:webhookKey', '/elsewhere'].map((path) => ({
      msg: 'request completed',
      method: 'GET',
      path,
      statusCode: 404,
      durationMs: expect.any(Number),
    })),
  );
  expect(JSON.stringify(log)).not.toContain('s3cret');
});
