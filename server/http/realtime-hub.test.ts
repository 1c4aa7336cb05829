import { createServer } from 'node:http';
import type { Socket } from 'socket.io-client';
import { expect, onTestFinished, test } from 'vitest';
import {
  type RealtimeEvent,
  realtimeEventName,
  recentEventsName,
  type ToldEvent,
} from '../../shared/realtime-event.ts';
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
  hub.registerAccountOwner('u_wang', 'wang-1');
  hub.registerAccountOwner('u_li', 'li-1');
  hub.registerAccountOwner(null, 'nobody-1');

  const publish = (accountId: string | null, error: string) =>
    hub.publish('provider.event.failed', accountId, { provider: 'demo', event: 'test', error });
  const textOf = ({ data }: RealtimeEvent) => (data && 'error' in data ? data.error : undefined);
  const seen: Record<string, unknown[]> = { wang: [], wangToo: [], li: [], server: [] };
  const pages = {
    wang: openPage(url, loginOf('u_wang')),
    wangToo: openPage(url, loginOf('u_wang'), ['websocket']),
    li: openPage(url, loginOf('u_li')),
  };
  for (const [name, page] of Object.entries(pages)) {
    page.on(realtimeEventName, (event: RealtimeEvent) => seen[name]?.push(textOf(event)));
  }
  hub.events.on(realtimeEventName, (event) => seen.server?.push(textOf(event)));
  await Promise.all(Object.values(pages).map((page) => nextEvent(page, 'connect')));

  publish('wang-1', 'for Wang');
  publish('li-1', 'for Li');
  publish('nobody-1', 'of nobody');
  publish('unknown', 'of an unknown account');
  publish(null, 'of no account');
  const event = publish('wang-1', 'last');
  publish('li-1', 'last');
  await expect.poll(() => Object.values(seen).every((data) => data.includes('last'))).toBe(true);

  expect(seen).toMatchObject({
    wang: ['for Wang', 'last'],
    wangToo: ['for Wang', 'last'],
    li: ['for Li', 'last'],
    server: { length: 7 },
  });
  expect(publish('wang-1', 'last').eventId).not.toBe(event.eventId);
});

test('a page that comes back is told what its owner has heard meanwhile', async () => {
  const { hub, url } = await startHub();
  hub.registerAccountOwner('u_wang', 'wang-1');
  hub.registerAccountOwner('u_li', 'li-1');
  const publish = (accountId: string) =>
    hub.publish('provider.event.failed', accountId, { provider: 'demo', event: 'test', error: '' });
  const page = openPage(url, loginOf('u_wang'), ['websocket']);
  const [start] = (await nextEvent(page, recentEventsName)) as ToldEvent[];
  expect(start).toMatchObject({ event: null });

  const told = nextEvent(page, realtimeEventName);
  const heard = publish('wang-1');
  await told;
  page.disconnect();
  const missed = publish('wang-1');
  publish('li-1');
  const recent = nextEvent(page, recentEventsName);
  page.connect();
  expect(await recent).toMatchObject([{ id: start?.id }, { event: heard }, { event: missed }]);

  // Of a storm only the end is kept: the page sees that more is missing.
  for (let count = 0; count < 1000; count++) publish('wang-1');
  const late = openPage(url, loginOf('u_wang'), ['websocket']);
  const end = (await nextEvent(late, recentEventsName)) as ToldEvent[];
  expect(end.length).toBeLessThan(1000);
  expect(end.map(({ id }) => id)).not.toContain(missed.eventId);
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
