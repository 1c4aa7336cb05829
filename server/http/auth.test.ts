import { createServer } from 'node:http';
import express from 'express';
import { expect, test } from 'vitest';
import { serve } from '../../test/builders/loopback-server.ts';
import { sessionToken } from '../../test/builders/session-token.ts';
import { type AccessRule, requireCrmAuth, verifyStandaloneAccess } from './auth.ts';
import { ownerOf } from './owner.ts';

const standalone = { token: 'ab'.repeat(32), webOrigin: 'http://127.0.0.1:5290' };
const hosted: AccessRule = { standalone: null, crmJwtSecret: 'secret' };

async function ask(rule: AccessRule, headers: Record<string, string>) {
  const app = express();
  app.use(requireCrmAuth(rule), (request, response) => {
    response.json({ owner: ownerOf(request) });
  });
  const response = await fetch(await serve(createServer(app)), { headers });
  return [response.status, await response.json()];
}

test('knows who logged in to the CRM', async () => {
  const wang = sessionToken('secret', 'u_wang');
  const li = sessionToken('secret', 'u_li');
  const cookie = `theme=1; kq_session=${wang.replaceAll('.', '%2E')}; lang=zh`;

  expect(await ask(hosted, { cookie })).toEqual([200, { owner: 'u_wang' }]);
  expect(await ask(hosted, { cookie, authorization: 'Basic dTpw' })).toEqual([200, { owner: 'u_wang' }]);
  expect(await ask(hosted, { cookie, authorization: `Bearer ${li}` })).toEqual([200, { owner: 'u_li' }]);

  const refused = [401, { error: 'CRM login required', code: 'CRM_AUTH_REQUIRED' }];
  expect(await ask(hosted, {})).toEqual(refused);
  expect(await ask(hosted, { cookie: 'kq_session=%' })).toEqual(refused);
  expect(await ask(hosted, { cookie, authorization: 'Bearer x' })).toEqual(refused);
  expect(await ask({ ...hosted, crmJwtSecret: undefined }, { cookie })).toEqual([
    503,
    { error: 'CRM session integration is not configured', code: 'CRM_AUTH_NOT_CONFIGURED' },
  ]);
});

test('on the desktop the local token is the only way in', async () => {
  const rule = { standalone, crmJwtSecret: 'secret' };
  const owner = { owner: 'u_admin' };
  expect(await ask(rule, { authorization: `Bearer ${standalone.token}` })).toEqual([200, owner]);
  expect(await ask(rule, { authorization: `Bearer ${sessionToken('secret', 'u_wang')}` })).toEqual([
    401,
    { error: 'Local workstation authorization required', code: 'LOCAL_AUTH_REQUIRED' },
  ]);
});

const page = { authorization: `Bearer ${standalone.token}`, remoteAddress: '127.0.0.1' };

test.each([
  ['the page', true, { origin: standalone.webOrigin, fetchSite: 'same-origin' }],
  ['a link opened in the browser', true, { fetchSite: 'none' }],
  ['IPv4 over IPv6', true, { remoteAddress: '::ffff:127.0.0.1' }],
  ['the token in capitals', true, { authorization: `Bearer ${standalone.token.toUpperCase()}` }],
  ['another computer', false, { remoteAddress: '192.168.1.7' }],
  ['another loopback address', false, { remoteAddress: '127.0.0.2' }],
  ['the same port under another name', false, { origin: 'http://localhost:5290' }],
  ['a foreign page', false, { fetchSite: 'cross-site' }],
  ['another scheme', false, { authorization: `bearer ${standalone.token}` }],
  ['a shortened token', false, { authorization: `Bearer ${standalone.token.slice(1)}` }],
  ['another token', false, { authorization: `Bearer ${'cd'.repeat(32)}` }],
  ['no token', false, { authorization: undefined }],
])('local access by %s: %s', (_, isLetIn, changes) => {
  const identity = verifyStandaloneAccess(standalone, { ...page, ...changes });
  expect(identity).toEqual(isLetIn ? { userId: 'u_admin', authVersion: 1 } : null);
});

test('a route without a login in front of it refuses to name an owner', () => {
  const request = { crmIdentity: { userId: ' ', authVersion: 1 } } as Parameters<typeof ownerOf>[0];
  expect(() => ownerOf(request)).toThrow('请先登录');
});
