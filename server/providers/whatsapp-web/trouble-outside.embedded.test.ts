import { proto } from 'baileys';
import { describe, expect, test, vi } from 'vitest';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { patience } from '../../../test/patience.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { node } from '../../../test/stand-ins/whatsapp/linked-device.ts';

const ANA = '5511987654321@s.whatsapp.net';

describe('trouble outside', async () => {
  const whatsApp = await startWhatsApp(await testDatabase());
  const { server, repository, newAccount, link, statusOf } = whatsApp;
  server.addPhone('5511987654321', '111222333444');
  const first = whatsApp.start();
  const { id } = await link(first);
  await first.whatsAppWeb.shutdown();
  const clock = new ManualClock();
  const { whatsAppWeb } = whatsApp.start(clock);
  await whatsAppWeb.connect(id);
  await vi.waitUntil(() => whatsAppWeb.activeConnectionCount() === 1, patience);
  const isStored = (messageId: string) => async () =>
    (await repository.findMessageByIdempotency(id, messageId)) !== null;

  test.each([
    [{ from: 'proxy', status: 502 }, '暂时拒绝连接（502）'],
    [{ from: 'proxy', status: 407 }, '代理要求登录（407）'],
    [{ from: 'site', status: 503 }, '暂时拒绝连接（503）'],
    [{ from: 'site', status: 401 }, '暂时拒绝连接（401）'],
  ] as const)('after an error page, the account comes back by itself: %j', async (page, words) => {
    server.errorPage = page;
    server.device.drop();
    await soon(async () => (await repository.accountOfAnyOwner(id))?.lastError).toMatch('第 1 次');
    await clock.pass(5000);
    const shown = async () => (await repository.accountOfAnyOwner(id))?.lastError;
    await soon(shown).toMatch(new RegExp(`第 2 次.*${words}`));
    server.errorPage = undefined;
    await clock.pass(15_000);
    await soon(() => statusOf(id)).toBe('connected');
  });

  test('what the library fails on holds up nothing', async () => {
    const { connections } = server;
    const dirty = node('ib', { from: 's.whatsapp.net' }, [node('dirty', { type: 'groups', timestamp: '1' })]);
    server.refusesGroups = true;
    server.device.send(dirty);
    const message = proto.Message.encode({ conversation: 'Hello?' }).finish();
    const attrs = { from: ANA, id: 'BEHIND', type: 'text', t: server.time };
    server.device.sendBehindGarbage(node('message', attrs, [node('plaintext', {}, message)]));
    await soon(isStored('BEHIND')).toBe(true);
    expect(server.connections).toBe(connections);
  });

  test('an error page delays a login, and no more', async () => {
    const account = await newAccount();
    server.errorPage = { from: 'proxy', status: 502 };
    await whatsAppWeb.connect(account.id);
    await soon(() => repository.accountOfAnyOwner(account.id)).toMatchObject({
      status: 'reconnecting',
      lastError: expect.stringContaining('502'),
    });
    server.errorPage = undefined;
    await clock.pass(2000);
    await soon(() => statusOf(account.id)).toBe('waiting_qr');
    await whatsAppWeb.disconnect(account.id, true);
  });
});
