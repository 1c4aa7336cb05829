import { createServer } from 'node:http';
import type { Socket } from 'socket.io-client';
import { expect, onTestFinished, test } from 'vitest';
import { type RealtimeEvent, realtimeEventName } from '../../shared/realtime-event.ts';
import { serve } from '../../test/builders/loopback-server.ts';
import { nextEvent, openPage } from '../../test/builders/realtime-page.ts';
import { sessionToken } from '../../test/builders/session-token.ts';
import type { AccessRule } from './auth.ts';
import { RealtimeHub } from './realtime-hub.ts';
import { acceptWebBase } from './request-frame.ts';

const webOrigin = 'https://quorvel.example';
const hosted: AccessRule = { standalone: null, crmJwtSecret: 'secret' };

async function startHub(access = hosted) {
  const server = createServer((request, response) => response.end(request.url));
  const hub = new RealtimeHub({ server, webOrigin, access });
  acceptWebBase(server);
  const url = await serve(server);
  onTestFinished(() => hub.close());
  return { hub, url };
}

const loginOf = (userId: string) => ({ cookie: `kq_session=${sessionToken('secret', userId)}` });

/** The text that the page is refused with, or "let in". */
function answerTo(page: Socket): Promise<unknown> {
  return Promise.race([
    nextEvent(page, 'connect').then(() => 'let in'),
    nextEvent(page, 'connect_error').then((error) => (error as Error).message),
  ]);
}

test('an event reaches all pages of its owner and nobody else', async () => {
  const { hub, url } = await startHub();
  hub.registerAccountOwner('wang-1', 'u_wang');
  hub.registerAccountOwner('li-1', 'u_li');
  hub.registerAccountOwner('nobody-1', null);

  const seen: Record<string, unknown[]> = { wang: [], wangToo: [], li: [], server: [] };
  const pages = {
    wang: openPage(url, loginOf('u_wang')),
    wangToo: openPage(url, loginOf('u_wang'), ['websocket']),
    li: openPage(url, loginOf('u_li')),
  };
  for (const [name, page] of Object.entries(pages)) {
    page.on(realtimeEventName, (event: RealtimeEvent) => seen[name]?.push(event.data));
  }
  hub.events.on(realtimeEventName, (event) => seen.server?.push(event.data));
  await Promise.all(Object.values(pages).map((page) => nextEvent(page, 'connect')));

  hub.publish('message.received', 'wang-1', 'for Wang');
  hub.publish('account.deleted', 'li-1', { owner: 'u_wang' });
  hub.publish('message.received', 'nobody-1', 'of nobody');
  hub.publish('message.received', 'unknown', 'of an unknown account');
  hub.publish('integration.preference.changed', null, 'of no account');
  const event = hub.publish('message.live', 'wang-1', 'last');
  hub.publish('message.live', 'li-1', 'last');
  await expect.poll(() => Object.values(seen).every((data) => data.includes('last'))).toBe(true);

  expect(seen).toMatchObject({
    wang: ['for Wang', 'last'],
    wangToo: ['for Wang', 'last'],
    li: [{ owner: 'u_wang' }, 'last'],
    server: { length: 7 },
  });
  expect(hub.publish('message.live', 'wang-1', 'last').eventId).not.toBe(event.eventId);
});

test.each([
  ['without a login', {}, 'CRM login required'],
  ['with a forged one', { cookie: `kq_session=${sessionToken('other', 'u_wang')}` }, 'CRM login required'],
  ['on a foreign site', { ...loginOf('u_wang'), origin: 'https://evil.example' }, 'CRM login required'],
  ['without an address', { ...loginOf('u_wang'), origin: 'null' }, 'CRM login required'],
  ['of the configured site', { ...loginOf('u_wang'), origin: webOrigin }, 'let in'],
])('a page %s: %s', async (_, headers, answer) => {
  const { url } = await startHub();
  for (const transport of ['websocket', 'polling']) {
    expect(await answerTo(openPage(url, headers, [transport]))).toBe(answer);
  }
});

test('a page that this server itself delivered is let in', async () => {
  const { url } = await startHub();
  expect(await answerTo(openPage(url, { ...loginOf('u_wang'), origin: url }, ['websocket']))).toBe('let in');
});

test('on the desktop only the local token opens a connection', async () => {
  const standalone = { token: 'ab'.repeat(32), webOrigin };
  const { url } = await startHub({ standalone, crmJwtSecret: 'secret' });
  const authorization = `Bearer ${standalone.token}`;
  const refused = 'Local workstation authorization required';
  expect(await answerTo(openPage(url, { authorization }))).toBe('let in');
  expect(await answerTo(openPage(url, loginOf('u_admin')))).toBe(refused);
  expect(await answerTo(openPage(url, { authorization, origin: url }))).toBe(refused);
  expect(await answerTo(openPage(url, { authorization, 'sec-fetch-site': 'cross-site' }))).toBe(refused);
});

test('closing ends all connections, and the page will look for the next server by itself', async () => {
  const { hub, url } = await startHub();
  const pages = [openPage(url, loginOf('u_wang')), openPage(url, loginOf('u_li'), ['websocket'])];
  await Promise.all(pages.map((page) => nextEvent(page, 'connect')));
  const ended = pages.map((page) => nextEvent(page, 'disconnect'));
  hub.close();
  await Promise.all(ended);
  expect(pages.map((page) => page.active)).toEqual([true, true]);
  expect(await answerTo(openPage(url, loginOf('u_wang')))).not.toBe('let in');
});
