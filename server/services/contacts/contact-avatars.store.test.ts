import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ProxyAgent } from 'undici';
import { afterAll, expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { serve } from '../../../test/builders/loopback-server.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { certificate, certificateKey, trustStandIns } from '../../../test/stand-ins/certificate.ts';
import { startHttpProxy, startSilentProxy } from '../../../test/stand-ins/proxies.ts';
import { Repository } from '../../db/repository.ts';
import { ContactAvatars } from './contact-avatars.ts';

const repository = new Repository(await testDatabase());
const folder = mkdtempSync(join(tmpdir(), 'quorvel-avatars-'));
afterAll(() => rmSync(folder, { recursive: true }));

const DAY_MS = 86_400_000;
const jpeg = Buffer.concat([Buffer.from('ffd8ff', 'hex'), Buffer.alloc(100)]);

test('fetches pictures from WhatsApp only, and asks again when it is time', async () => {
  trustStandIns();
  const answers: Record<string, Buffer> = {
    '/a.jpg': jpeg,
    '/text.jpg': Buffer.from('no picture'),
    '/huge.jpg': Buffer.concat([jpeg, Buffer.alloc(2 * 1024 * 1024)]),
  };
  const site = createServer({ cert: certificate, key: certificateKey }, (request, response) => {
    const answer = answers[request.url ?? ''];
    response.writeHead(answer ? 200 : 302, { location: '/a.jpg' }).end(answer);
  });
  const { port } = new URL(await serve(site));
  const proxy = await startHttpProxy({ port: Number(port) });
  const dispatcher = new ProxyAgent(proxy.url);

  let time = Date.now();
  const avatars = new ContactAvatars({ repository, folder, now: () => time });
  const { id: accountId, ownerUserId } = await buildAccount(repository.database);
  const owner = ownerUserId ?? '';
  const { id: contactId, providerContactId: jid } = await buildContact(repository.database, { accountId });
  let lookups = 0;
  const picture = (url: string | undefined, changed: boolean, onUpdated = () => {}) => ({
    owner,
    accountId,
    jid,
    dispatcher,
    changed,
    onUpdated,
    isOnline: () => true,
    lookup: async () => {
      lookups++;
      return url;
    },
  });
  /** Gives whether there is a copy once the picture has been looked up. */
  const look = async (url: string | undefined, changed = false) => {
    await new Promise<void>((resolve) => avatars.schedule(picture(url, changed, resolve)));
    return (await avatars.localPath(owner, accountId, jid)) !== null;
  };

  expect(await look('https://web.whatsapp.com/a.jpg')).toBe(true);
  const { avatarUrl } = (await repository.contactOfAnyOwner(contactId)) ?? {};
  expect(avatarUrl).toContain(`/api/v1/accounts/${accountId}/avatar?jid=`);
  expect(await avatars.localPath('somebody else', accountId, jid)).toBeNull();
  time += 6 * DAY_MS;
  avatars.schedule(picture(undefined, false));

  for (const url of [
    undefined,
    'http://web.whatsapp.com/a.jpg',
    'https://web.whatsapp.com.example/a.jpg',
    'https://web.whatsapp.com/moved.jpg',
    'https://web.whatsapp.com/text.jpg',
    'https://web.whatsapp.com/huge.jpg',
  ]) {
    expect([url, await look(url, true)]).toEqual([url, false]);
  }
  expect((await repository.contactOfAnyOwner(contactId))?.avatarUrl).toBeNull();
  // The copy that was new enough has not been looked up again.
  expect(lookups).toBe(7);
  expect(new Set(proxy.targets)).toEqual(new Set(['web.whatsapp.com:443']));

  time = Date.now() + 2 * DAY_MS;
  expect(await look('https://web.whatsapp.com/a.jpg')).toBe(true);
  const path = (await avatars.localPath(owner, accountId, jid)) ?? '';
  expect(existsSync(path)).toBe(true);
  expect(() => avatars.resolve('../elsewhere.jpg')).toThrow('Invalid avatar path');

  // The end of the server waits for nobody who takes a connection and never answers.
  const silent = await startSilentProxy();
  const hanging = new ProxyAgent(silent.url);
  avatars.schedule({ ...picture('https://web.whatsapp.com/a.jpg', true), dispatcher: hanging });
  await silent.connected;
  await avatars.close();
  await Promise.all([dispatcher.destroy(), hanging.destroy()]);
});
