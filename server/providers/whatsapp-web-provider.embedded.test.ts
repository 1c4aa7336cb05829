import { DEFAULT_CONNECTION_CONFIG, proto } from 'baileys';
import qrCode from 'qrcode';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { soon, startWhatsApp } from '../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../test/engines/test-database.ts';
import { ManualClock } from '../../test/stand-ins/manual-clock.ts';
import type { WhatsAppWebProvider } from './whatsapp-web-provider.ts';

// The page shows codes as pictures; the phone in these tests reads their text.
const draw = vi.spyOn(qrCode, 'toDataURL');

const CUSTOMER = '5511987654321@s.whatsapp.net';

describe('a linked number', async () => {
  const database = await testDatabase();
  const whatsApp = await startWhatsApp(database);
  const { server, repository, events, newAccount, link, statusOf } = whatsApp;
  server.addPhone('5511987654321', '111222333444');

  const bodyOf = async (accountId: string, id: string) =>
    (await repository.findMessageByIdempotency(accountId, id))?.body;
  const sessionRows = async (accountId: string) => {
    const { rows } = await database.query<{ cipher_text: string }>(
      'SELECT cipher_text FROM provider_session_keys WHERE account_id = $1',
      [accountId],
    );
    return rows;
  };

  test('links by QR code, stays linked over a restart, and is forgotten when the phone unlinks it', async () => {
    const first = whatsApp.start();
    const { id } = await newAccount();
    await Promise.all([first.whatsAppWeb.connect(id), first.whatsAppWeb.connect(id)]);
    await soon(() => statusOf(id)).toBe('waiting_qr');
    expect(await repository.accountOfAnyOwner(id)).toMatchObject({
      qrDataUrl: expect.stringMatching(/^data:image\/png/),
    });
    const shownCode = () => String(draw.mock.lastCall?.[0]);
    const scanned = shownCode();
    server.scan(scanned);
    await soon(shownCode).not.toBe(scanned);
    expect(first.whatsAppWeb.connectionInfo(id)).toMatchObject({ codeRenewed: true });
    await soon(() => server.confirmed.has('companion_reg_refresh')).toBe(true);
    server.scan(shownCode());
    await soon(() => statusOf(id)).toBe('connected');
    expect(server.connections).toBe(2);
    expect(await repository.accountOfAnyOwner(id)).toMatchObject({
      phone: '+8613800138000',
      qrDataUrl: null,
    });

    await first.whatsAppWeb.shutdown();
    expect(await statusOf(id)).toBe('connected');
    await expect(first.whatsAppWeb.connect(id)).rejects.toThrow('shutting down');
    expect(JSON.stringify(await sessionRows(id))).not.toMatch(/noiseKey|8613800138000/);

    // A stop in the middle of a restart leaves an account that the next start brings back.
    const second = whatsApp.start();
    await second.whatsAppWeb.connect(id);
    await soon(() => second.whatsAppWeb.activeConnectionCount()).toBe(1);
    const restarting = second.whatsAppWeb.restart(id);
    const stopping = second.whatsAppWeb.shutdown();
    await expect(restarting).rejects.toMatchObject({ code: 'CONNECTION_CANCELLED' });
    await stopping;
    expect(await statusOf(id)).toBe('connecting');

    const { whatsAppWeb } = whatsApp.start();
    draw.mockClear();
    await whatsAppWeb.connect(id);
    await soon(() => whatsAppWeb.activeConnectionCount()).toBe(1);
    expect(draw).not.toHaveBeenCalled();

    server.message(CUSTOMER, 'BEFORE', { conversation: 'last words' });
    await soon(() => server.confirmed.has('BEFORE')).toBe(true);
    server.device.unlink();
    await soon(() => statusOf(id)).toBe('logged_out');
    expect(await bodyOf(id, 'BEFORE')).toBe('last words');
    expect(await sessionRows(id)).toEqual([]);
    await whatsAppWeb.connect(id);
    await soon(() => statusOf(id)).toBe('waiting_qr');
    await whatsAppWeb.disconnect(id, true);
  });

  test('a stop under a stream of messages loses none that WhatsApp counts as delivered', async () => {
    const first = whatsApp.start();
    const { id } = await link(first);
    await first.whatsAppWeb.shutdown();
    const messageIds = Array.from({ length: 300 }, (_, index) => `STREAM${index}`);
    for (const messageId of messageIds) server.message(CUSTOMER, messageId, { conversation: messageId });
    const unstored = async () => {
      const { rows } = await database.query<{ id: string }>(
        'SELECT provider_message_id AS id FROM messages WHERE account_id = $1',
        [id],
      );
      const stored = new Set(rows.map((row) => row.id));
      return messageIds.filter((messageId) => !stored.has(messageId));
    };
    const confirmed = () => messageIds.filter((messageId) => server.confirmed.has(messageId));

    const second = whatsApp.start();
    await second.whatsAppWeb.connect(id);
    await soon(() => confirmed().length).toBeGreaterThan(100);
    await second.whatsAppWeb.shutdown();
    expect(confirmed().length).toBeLessThan(300);

    const { whatsAppWeb } = whatsApp.start();
    await whatsAppWeb.connect(id);
    await soon(unstored).toEqual([]);
    const received = events.filter(({ type, accountId }) => type === 'message.received' && accountId === id);
    expect(received).toHaveLength(300);
    await whatsAppWeb.disconnect(id, true);
  });

  test('what came in the night is stored while more of it still arrives', async () => {
    const first = whatsApp.start();
    const { id } = await link(first);
    await first.whatsAppWeb.shutdown();
    server.isBehind = true;
    server.message(CUSTOMER, 'NIGHT', { conversation: 'We take 5000 pieces' });
    const { whatsAppWeb } = whatsApp.start();
    await whatsAppWeb.connect(id);
    await soon(() => server.confirmed.has('NIGHT')).toBe(true);
    // From now on a crash could lose it. The client library by itself would hold it back for half a minute.
    const stored = expect.poll(() => bodyOf(id, 'NIGHT'), { timeout: 20_000 });
    await stored.toBe('We take 5000 pieces');
    server.isBehind = false;
    await whatsAppWeb.disconnect(id, true);
  });

  /** A linked number that is online, on a clock of its own. */
  async function startOnline() {
    const first = whatsApp.start();
    const { id } = await link(first);
    await first.whatsAppWeb.shutdown();
    const clock = new ManualClock();
    const channel = whatsApp.start(clock);
    await channel.whatsAppWeb.connect(id);
    await soon(() => channel.whatsAppWeb.activeConnectionCount()).toBe(1);
    await soon(() => statusOf(id)).toBe('connected');
    return { ...channel, clock, id };
  }

  /** What is shown of the next attempt to connect, with the time until then in seconds. */
  async function nextAttempt(whatsAppWeb: WhatsAppWebProvider, id: string, clock: ManualClock) {
    const { retryAt, retryAttempt } = whatsAppWeb.connectionInfo(id) ?? {};
    const account = await repository.accountOfAnyOwner(id);
    const seconds = retryAt ? (Date.parse(retryAt) - clock.now()) / 1000 : null;
    return [account?.status, retryAttempt, seconds, account?.lastError];
  }

  test('a linked number comes back ever later and never gives up', async () => {
    const { whatsAppWeb, clock, id } = await startOnline();
    server.state = 'down';
    server.device.drop();
    const textOf = (attempt: number, seconds: number) =>
      `网络中断，正在重连（第 ${attempt} 次，${seconds} 秒后）`;
    for (const [index, seconds] of [5, 15, 30, 60, 120, 300, 300].entries()) {
      await soon(() => nextAttempt(whatsAppWeb, id, clock)).toEqual([
        ...['reconnecting', index + 1, seconds],
        textOf(index + 1, seconds),
      ]);
      if (index === 6) server.state = 'up';
      if (index < 6) await clock.pass(seconds * 1000);
    }

    // WhatsApp is there again, but the database is not.
    const query = database.query.bind(database);
    const away = vi.spyOn(database, 'query').mockImplementation((text, params) => {
      if (params?.[1] !== 'connected') return query(text, params);
      away.mockRestore();
      throw new Error('The database is away');
    });
    await clock.pass(300_000);
    await soon(() => nextAttempt(whatsAppWeb, id, clock)).toEqual(['reconnecting', 1, 5, textOf(1, 5)]);
    await clock.pass(5000);
    await soon(() => statusOf(id)).toBe('connected');
    expect(whatsAppWeb.connectionInfo(id)).toEqual({});
    await whatsAppWeb.disconnect(id, true);
  });

  test('a message that is lost on a dead connection does not count as sent', async () => {
    const { whatsAppWeb, clock, id: accountId } = await startOnline();
    const contact = { accountId, phone: '+5511987654321', providerContactId: CUSTOMER };
    const { id: conversationId } = await buildConversation(database, await buildContact(database, contact));
    const send = (clientMessageId: string) =>
      whatsAppWeb.sendMessage({ accountId, conversationId, clientMessageId, body: 'Hello' });
    const { id: messageId, providerMessageId } = await send('sent');

    server.isDeaf = true;
    await expect(clock.during(send('lost'))).rejects.toMatchObject({ code: 'SEND_UNKNOWN' });
    await expect(clock.during(whatsAppWeb.revokeMessage(accountId, messageId))).rejects.toThrow('no answer');
    server.isDeaf = false;
    expect(await repository.messageOfAnyOwner(messageId)).toMatchObject({
      providerMessageId,
      revokedAt: null,
    });
    // The client library reports the message as its own, which proves nothing.
    server.message(CUSTOMER, 'LATER', { conversation: 'Hello?' });
    await soon(() => bodyOf(accountId, 'LATER')).toBe('Hello?');
    const lost = await repository.findMessageByIdempotency(accountId, null, 'lost');
    expect(lost?.status).toBe('unknown');
    await whatsAppWeb.disconnect(accountId, true);
    await expect(send('later')).rejects.toMatchObject({ code: 'ACCOUNT_NOT_CONNECTED', httpStatus: 409 });
  });

  test.each([
    ['the connection breaks when its key has been used', 'INSERT', 'session', CUSTOMER],
    [
      'the same with one that was written on the phone',
      'INSERT',
      'session',
      `${server.number}@s.whatsapp.net`,
    ],
    ['the database is away when its sender is looked up', 'SELECT', 'lid-mapping', CUSTOMER],
    ['the disk is full when its sender is noted', 'INSERT', 'lid-mapping', CUSTOMER],
  ])('a message that can be read only once is not lost: %s', async (_, statement, keyType, from) => {
    const { transactionOpts } = DEFAULT_CONNECTION_CONFIG;
    onTestFinished(() => void Object.assign(DEFAULT_CONNECTION_CONFIG, { transactionOpts }));
    // By itself the client library tries for half a minute.
    DEFAULT_CONNECTION_CONFIG.transactionOpts = { maxCommitRetries: 2, delayBetweenTriesMs: 10 };
    const { whatsAppWeb, history, clock, id } = await startOnline();
    const query = database.query.bind(database);
    const trouble = vi.spyOn(database, 'query').mockImplementation(async (text, params) => {
      if (!text.startsWith(statement) || !params?.includes(keyType)) return query(text, params);
      if (keyType !== 'session') throw new Error('The database is in trouble');
      trouble.mockRestore();
      server.device.drop();
      await soon(() => whatsAppWeb.activeConnectionCount()).toBe(0);
      return query(text, params);
    });
    const messageId = `SEALED ${statement} ${keyType} ${from}`;
    const message = { conversation: 'We take them all' };
    if (from === CUSTOMER) await server.sealedMessage(from, messageId, message);
    else
      await server.sealedMessage(
        from,
        messageId,
        { deviceSentMessage: { message } },
        { recipient: CUSTOMER },
      );
    await soon(() => statusOf(id)).toBe('reconnecting');
    trouble.mockRestore();
    await clock.pass(5000);
    await soon(() => bodyOf(id, messageId)).toBe('We take them all');
    const stored = await repository.findMessageByIdempotency(id, messageId);
    expect(stored?.direction).toBe(from === CUSTOMER ? 'inbound' : 'outbound');
    const chat = await repository.conversationOfAnyOwner(stored?.conversationId ?? '');
    expect(chat?.providerConversationId).toBe(CUSTOMER);
    // WhatsApp brings it again, which is no reason to tell the user to link the phone anew.
    await soon(() => server.confirmed.has(messageId)).toBe(true);
    expect((await history.status(id))?.error).toBeUndefined();
    await whatsAppWeb.disconnect(id, true);
  });

  test('earlier chats are not lost when the connection breaks while they are fetched', async () => {
    const { whatsAppWeb, id } = await startOnline();
    const query = database.query.bind(database);
    const fetching = vi.spyOn(database, 'query').mockImplementation(async (text, params) => {
      if (!text.startsWith('INSERT') || !params?.includes('lid-mapping')) return query(text, params);
      fetching.mockRestore();
      server.device.drop();
      await soon(() => whatsAppWeb.activeConnectionCount()).toBe(0);
      return query(text, params);
    });
    const key = { id: 'EARLIER', remoteJid: CUSTOMER, fromMe: false };
    server.device.history({
      syncType: proto.HistorySync.HistorySyncType.RECENT,
      conversations: [
        { id: CUSTOMER, messages: [{ message: { key, message: { conversation: 'In 2024' } } }] },
      ],
      phoneNumberToLidMappings: [{ pnJid: CUSTOMER, lidJid: '111222333444@lid' }],
    });
    await soon(() => bodyOf(id, 'EARLIER')).toBe('In 2024');
    await whatsAppWeb.disconnect(id, true);
  });

  test('a message that makes no sense to anybody does not keep the account offline', async () => {
    const { whatsAppWeb, id } = await startOnline();
    const { connections } = server;
    // A reaction to nothing, on which the client library stumbles.
    await server.sealedMessage(CUSTOMER, 'SENSELESS', { reactionMessage: { text: '👍' } });
    await server.sealedMessage(CUSTOMER, 'SENSIBLE', { conversation: 'Are you there?' });
    await soon(() => bodyOf(id, 'SENSIBLE')).toBe('Are you there?');
    expect(server.confirmed.has('SENSELESS')).toBe(true);
    expect(server.connections).toBe(connections);
    await whatsAppWeb.disconnect(id, true);
  });

  test('what can’t be stored is tried again, at last when the account comes online', async () => {
    const { whatsAppWeb, history, clock, id } = await startOnline();
    const failures = () =>
      events.filter(
        ({ accountId, data }) =>
          accountId === id && (data as { event?: string })?.event === 'messages.upsert',
      ).length;
    const full = vi.spyOn(database, 'transaction').mockRejectedValue(new Error('No space left'));
    server.message(CUSTOMER, 'UNLUCKY', { conversation: 'still there?' });
    const noteAfterAWhile = async () => {
      await clock.pass(10_000);
      return (await history.status(id))?.error;
    };
    await soon(noteAfterAWhile).toMatch('本地历史保存重试 3 次仍未完成');
    expect(failures()).toBe(4);
    full.mockRestore();
    expect(await bodyOf(id, 'UNLUCKY')).toBeUndefined();
    await whatsAppWeb.restart(id);
    await soon(() => bodyOf(id, 'UNLUCKY')).toBe('still there?');
    await whatsAppWeb.disconnect(id, true);
  });

  test('who logs out while the line is down learns that the phone still has the link', async () => {
    const { whatsAppWeb, id } = await startOnline();
    server.state = 'down';
    server.device.drop();
    await soon(() => whatsAppWeb.activeConnectionCount()).toBe(0);
    await whatsAppWeb.disconnect(id, true);
    server.state = 'up';
    expect(await repository.accountOfAnyOwner(id)).toMatchObject({
      status: 'logged_out',
      lastError: expect.stringContaining('已关联的设备'),
    });
    expect(await sessionRows(id)).toEqual([]);
  });

  test('a login without an answer gives up after five attempts', async () => {
    const clock = new ManualClock();
    const { whatsAppWeb } = whatsApp.start(clock);
    const { id } = await newAccount();
    server.state = 'down';
    await whatsAppWeb.connect(id);
    for (const [index, seconds] of [2, 5, 10, 20, 30].entries()) {
      await soon(() => nextAttempt(whatsAppWeb, id, clock)).toEqual([
        ...['reconnecting', index + 1, seconds],
        expect.stringMatching(/^连接 WhatsApp /),
      ]);
      await clock.pass(seconds * 1000);
    }
    await soon(() => nextAttempt(whatsAppWeb, id, clock)).toEqual([
      'degraded',
      5,
      null,
      expect.stringMatching(/^连接 WhatsApp /),
    ]);
    expect(whatsAppWeb.connectionInfo(id)).toMatchObject({ automaticStopped: true });

    // Nobody waits for a pairing code that cannot come any more.
    const code = whatsAppWeb.requestPairingCode(id, '+8613800138000');
    const refusal = expect(code).rejects.toThrow('配对码生成失败');
    await soon(async () => (await repository.accountOfAnyOwner(id))?.lastError).toMatch(
      '电话号码关联连接已中断',
    );
    await clock.pass(200);
    await refusal;

    // A QR code that nobody scans ends the login too.
    server.state = 'up';
    await whatsAppWeb.restart(id);
    await soon(() => statusOf(id)).toBe('waiting_qr');
    await clock.pass(90_000);
    await soon(() => statusOf(id)).toBe('degraded');
    expect((await repository.accountOfAnyOwner(id))?.lastError).toMatch('关联等待已结束');
  });

  test('one number is online through one account only', async () => {
    const { whatsAppWeb, ...rest } = whatsApp.start();
    const first = await link({ whatsAppWeb, ...rest }, { name: 'Sales' });
    const second = await newAccount();
    const { code } = await whatsAppWeb.requestPairingCode(second.id, first.phone ?? '');
    await server.device.typePairingCode(code);
    await soon(() => repository.accountOfAnyOwner(second.id)).toMatchObject({
      status: 'degraded',
      lastError: expect.stringContaining('already active on account “Sales”'),
    });
    await whatsAppWeb.shutdown();

    const restarted = whatsApp.start();
    await Promise.all([first, second].map(({ id }) => restarted.whatsAppWeb.connect(id)));
    const statuses = async () => [await statusOf(first.id), await statusOf(second.id)];
    await soon(statuses).toEqual(['connected', 'degraded']);
  });
});
