import { randomUUID } from 'node:crypto';
import { proto } from 'baileys';
import { describe, expect, test, vi } from 'vitest';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { buildWhatsAppWeb } from '../../../test/builders/whatsapp-web.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { patience } from '../../../test/patience.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { node } from '../../../test/stand-ins/whatsapp/stanza.ts';

const { FULL } = proto.HistorySync.HistorySyncType;
const ANA = '5511987654321@s.whatsapp.net';

describe('trouble outside', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository, events, newAccount, link, statusOf } = whatsApp;
  server.addPhone('5511987654321', '111222333444');
  const first = whatsApp.start();
  const { id } = await link(first);
  await first.whatsAppWeb.shutdown();
  const clock = new ManualClock();
  const channel = whatsApp.start(clock);
  const { whatsAppWeb } = channel;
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

  test('a login that another computer uses too is left to it, until its user connects it again', async () => {
    const shown = async () => (await repository.accountOfAnyOwner(id))?.lastError;
    for (const _ of ['once', 'twice']) {
      server.device.replace();
      await soon(shown).toMatch('第 1 次');
      await clock.pass(5000);
      await soon(() => statusOf(id)).toBe('connected');
    }
    const { connections } = server;
    server.device.replace();
    await soon(shown).toMatch('正在另一台电脑上使用');
    await clock.pass(600_000);
    expect([await statusOf(id), server.connections]).toEqual(['degraded', connections]);
    await whatsAppWeb.connect(id);
    await soon(() => statusOf(id)).toBe('connected');
  });

  test('a line that breaks again and again is not taken for another computer', async () => {
    for (const _ of ['once', 'twice', 'three times']) {
      for (const close of ['drop', 'replace'] as const) {
        server.device[close]();
        await soon(async () => (await repository.accountOfAnyOwner(id))?.lastError).toMatch('第 1 次');
        await clock.pass(5000);
        await soon(() => statusOf(id)).toBe('connected');
      }
    }
  });

  test.each(['refused', 'unanswered'] as const)(
    'a number is found, though the question whose it is stays %s',
    async (fate) => {
      server.ownerQuestion = fate;
      let found: string | null = null;
      const search = whatsAppWeb.resolveContactAddress(id, '+5511987654321').then((address) => {
        found = address;
      });
      await soon(async () => {
        await clock.pass(1000);
        return found;
      }).toBe(ANA);
      await search;
      server.ownerQuestion = 'answered';
    },
  );

  test('a number of which WhatsApp says nothing is not called wrong, and not written to', async () => {
    const phone = '+5511987654321';
    const typed = await buildContact(database, { accountId: id, phone, providerContactId: phone });
    const { id: conversationId } = await buildConversation(database, { ...typed, providerContactId: ANA });
    const send = { accountId: id, conversationId, clientMessageId: randomUUID(), body: 'Hello' };
    const silence = { code: 'WHATSAPP_NUMBER_UNKNOWN', message: 'WhatsApp 没有回答，请稍后重试' };
    server.ignoresNumbers = true;
    await Promise.all([
      expect(whatsAppWeb.resolveContactAddress(id, phone)).rejects.toMatchObject(silence),
      expect(whatsAppWeb.sendMessage(send)).rejects.toMatchObject(silence),
    ]);
    server.ignoresNumbers = false;
    expect(server.tried).toEqual([]);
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

  const history = (messageId: string): proto.IHistorySync => {
    const key = { id: messageId, remoteJid: ANA, fromMe: false };
    const message = { key, messageTimestamp: 1_767_225_600, message: { conversation: messageId } };
    return { syncType: FULL, conversations: [{ id: ANA, messages: [{ message }] }] };
  };

  test('a file that breaks off goes on where it broke', async () => {
    server.breaks = 2;
    await server.device.historyFile(history('RESUMED'));
    await soon(isStored('RESUMED')).toBe(true);
    expect(server.breaks).toBe(0);
  });

  test('an attachment that breaks off again and again is told of, and its message is there', async () => {
    server.breaks = Number.POSITIVE_INFINITY;
    const file = await server.offerFile(Buffer.alloc(100_000, 'a picture'), 'image');
    server.message(ANA, 'BROKEN', { imageMessage: file });
    const told = () => events.map(({ data }) => (data as { event?: string } | null)?.event);
    await soon(told).toContain('media.download');
    expect((await repository.findMessageByIdempotency(id, 'BROKEN'))?.media?.available).toBe(false);
    server.breaks = 0;
  });

  test.each([
    ['breaks off again and again', { breaks: Number.POSITIVE_INFINITY }],
    ['is stuck', { isStuck: true }],
  ])('earlier chats whose file %s come later, and hold up no message', async (name, trouble) => {
    Object.assign(server, trouble);
    await server.device.historyFile(history(`LATER ${name}`));
    server.message(ANA, `NOW ${name}`, { conversation: 'Hello?' });
    await soon(isStored(`NOW ${name}`)).toBe(true);
    const told = async () => {
      await clock.pass(10_000);
      return (await channel.history.status(id))?.error;
    };
    await soon(told).toBe('收到同步通知，但历史数据下载失败，请检查代理和网络后重试');
    Object.assign(server, { breaks: 0, isStuck: false });
    await clock.until(isStored(`LATER ${name}`));
    await soon(async () => (await repository.listSessionValues(id, 'history-file')).length).toBe(0);
    expect((await channel.history.status(id))?.error).toBeUndefined();
  });

  test('an error page delays a login, and no more', async () => {
    const account = await newAccount();
    const shown = async () => (await repository.accountOfAnyOwner(account.id))?.lastError;
    server.errorPage = { from: 'proxy', status: 502 };
    await whatsAppWeb.connect(account.id);
    await soon(shown).toMatch('502');
    server.errorPage = undefined;
    await clock.pass(2000);
    await soon(() => statusOf(account.id)).toBe('waiting_qr');
    await whatsAppWeb.disconnect(account.id, true);
  });

  test.each(['http', 'socks5'])('a proxy that does not run is named as the reason: %s', async (scheme) => {
    const account = await newAccount();
    const away = buildWhatsAppWeb(database, { proxyUrl: `${scheme}://127.0.0.1:9`, clock });
    await away.whatsAppWeb.connect(account.id);
    await soon(async () => (await repository.accountOfAnyOwner(account.id))?.lastError).toMatch(
      '代理没有运行',
    );
    await away.whatsAppWeb.shutdown();
  });

  test('earlier chats that were on their way when the program ended come at its next start', async () => {
    await whatsAppWeb.restart(id);
    await soon(() => statusOf(id)).toBe('connected');
    server.isStuck = true;
    await server.device.historyFile(history('NEXT START'));
    await soon(async () => (await repository.listSessionValues(id, 'history-file')).length).toBe(1);
    await whatsAppWeb.shutdown();
    server.isStuck = false;
    await whatsApp.start().whatsAppWeb.connect(id);
    await soon(isStored('NEXT START')).toBe(true);
  });
});
