import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { hiddenCorrection } from '../../../shared/messages/correction.ts';
import type { BusinessAuthorization } from '../../../shared/reception/business-records.ts';
import type { ReceptionInput } from '../../../shared/reception/settings-schema.ts';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { textFor } from '../../../test/builders/send-queue.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { autoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import { ProductImageStore } from '../products/product-image-store.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());

const open = (given?: Parameters<typeof openReception>[2]) => openReception(database, models, given);

const day = '2020-01-01';
const authorization = (given: Partial<BusinessAuthorization> = {}): BusinessAuthorization => ({
  id: randomUUID(),
  kind: 'price',
  productId: randomUUID(),
  accountId: null,
  conversationId: null,
  quantityMin: 1,
  quantityMax: 1000,
  unit: 'piece',
  currency: 'USD',
  unitPrice: 2.35,
  incoterm: 'FOB',
  discountPercent: null,
  leadDays: null,
  stockQuantity: null,
  certification: '',
  quoteNumber: '',
  source: 'List 7',
  approvedBy: 'Wang',
  approvedAt: `${day}T00:00:00Z`,
  validFrom: day,
  validUntil: '2999-12-31',
  ...given,
});

test('settings that cannot work are refused, and nothing is stored', async () => {
  const { ask, settings, reception, owner } = await open({ enabled: false });
  const twice = authorization();
  const long = Array.from({ length: 11 }, () => ({ ...authorization(), source: '价'.repeat(500) }));
  const refusals: [status: number, code: string, changes: Partial<ReceptionInput> | { revision: string }][] =
    [
      [422, 'RECEPTION_SETTINGS_SIZE', { authorizations: [...long, ...long, ...long, ...long] }],
      [422, 'RECEPTION_WINDOW', { debounceSeconds: 10, maxWaitSeconds: 9 }],
      [422, 'RECEPTION_VALIDITY', { authorizations: [authorization({ validUntil: '2027-02-30' })] }],
      [422, 'RECEPTION_VALIDITY', { authorizations: [authorization({ validUntil: '2019-01-01' })] }],
      [422, 'RECEPTION_DUPLICATE_ID', { authorizations: [twice, twice] }],
      [422, 'RECEPTION_AUTHORIZATION', { authorizations: [authorization({ quantityMin: 1001 })] }],
      [404, 'ACCOUNT_NOT_FOUND', { accountIds: [(await buildAccount(database)).id] }],
      [422, 'RECEPTION_MODEL_REQUIRED', { enabled: true, providerId: null }],
      [422, 'RECEPTION_ACCOUNT_REQUIRED', { enabled: true, accountIds: [] }],
      [422, 'RECEPTION_COMPANY_REQUIRED', { enabled: true, companyInfo: ' ' }],
      [400, 'INVALID_REQUEST', { authorizations: [authorization({ currency: 'XAU' })] }],
      [400, 'INVALID_REQUEST', { revision: 'mine' }],
    ];
  const before = await reception.settings(owner);
  for (const [status, code, changes] of refusals) {
    const answer = await ask('PUT', '/reception/settings', { ...settings, ...changes });
    expect([changes, answer.status, answer.body.code]).toEqual([changes, status, code]);
  }
  expect(await reception.settings(owner)).toEqual(before);

  const { id, ...autoChat } = await autoChatSettings.getAutoChatSettings(database, owner);
  await autoChatSettings.saveAutoChatSettings(database, { ...autoChat, id, enabled: true, mode: 'draft' });
  const on = await ask('PUT', '/reception/settings', { ...settings, enabled: true });
  expect(on).toMatchObject({ status: 200, body: { enabledAt: expect.any(String) } });
  const again = await ask('PUT', '/reception/settings', { ...settings, enabled: true });
  expect(again.body.enabledAt).toBe(on.body.enabledAt);
  expect(again.body.revision).not.toBe(on.body.revision);
  expect(await autoChatSettings.getAutoChatSettings(database, owner)).toMatchObject({
    enabled: false,
    mode: 'off',
  });
});

test('an approved price leaves as the fixed sentence, and not after its approval was withdrawn', async () => {
  const { addProduct, saveSettings, write, until, approve, graph, reception, owner, conversation } =
    await open({ provider: 'meta' });
  const { id: productId } = await addProduct({ model: 'L-1' });
  const rule = authorization({ productId });
  const allowed = { authorizations: [rule], allowQuotedPrices: true };
  await saveSettings(allowed);
  const selection = { commercial: [{ ruleId: rule.id, quantity: 500 }] };
  models.always({
    content: { action: 'reply', reply: 'USD 1!', summary: '询价', imageProductId: productId, ...selection },
  });
  await write('Your price for 500 pcs of L-1?');
  const job = await until('review');
  const reply =
    'Authorized unit price: USD 2.35/piece. L-1; Applies only to: 500 piece; FOB; 2020-01-01–2999-12-31.';
  expect(job).toMatchObject({ reply, authorizationIds: [rule.id], handoffAfterSend: false });
  expect(await approve(job.id)).toMatchObject({ status: 200, body: { status: 'sent' } });
  expect(graph.messages).toMatchObject([{ text: { body: reply } }]);

  await reception.setPaused(owner, (await conversation()).id, false);
  await write('And for 500 pcs today?');
  const next = await until('review');
  await saveSettings({ ...allowed, authorizations: [] });
  expect(await approve(next.id)).toMatchObject({ status: 409, body: { code: 'RECEPTION_REVIEW' } });
  expect(graph.messages).toHaveLength(1);
});

test('an order that comes as a file is no request for one', async () => {
  const { addProduct, saveSettings, write, until, approve, graph } = await open({ provider: 'meta' });
  const { id: productId } = await addProduct({ model: 'L-1' });
  const rule = authorization({ productId });
  await saveSettings({ authorizations: [rule], allowQuotedPrices: true });
  const commercial = [{ ruleId: rule.id, quantity: 500 }];
  models.always({ content: { action: 'reply', reply: '', summary: '订单', commercial } });
  await write('Your price for 500 pcs of L-1?');
  await write('Purchase order.pdf', { type: 'document' });
  const { id, reply } = await until('review');
  expect(reply).toMatch(/^Authorized unit price: .*\.$/);
  expect(await approve(id)).toMatchObject({ status: 200, body: { status: 'handoff' } });
  expect(graph.messages).toMatchObject([{ text: { body: reply } }]);
});

test('who asks for the picture of a product gets it without a model', async () => {
  const importsFolder = mkdtempSync(join(tmpdir(), 'reception-'));
  const { addProduct, write, until, approve, graph, owner, conversation, reception } = await open({
    provider: 'meta',
    importsFolder,
  });
  const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } });
  const { url } = await new ProductImageStore(importsFolder).upload(owner, await picture.jpeg().toBuffer());
  await addProduct({ model: 'L-1', specifications: 'Red, 8 cm\nWeChat: zetapump', images: [url] });
  await addProduct({ model: 'L-2', specifications: '出厂价：22.5\n\n厂家：泽塔', images: [url] });
  await write('Hello');
  await until('review');
  const outbound = { direction: 'outbound', status: 'sent', body: 'We have L-2 and L-1.' } as const;
  await buildMessage(database, await conversation(), outbound);
  await write('A photo of the second one, please');
  const job = await until('review');
  expect(models.calls()).toHaveLength(1);
  expect(job).toMatchObject({
    reply: 'L-1 · Red, 8 cm',
    media: { fileName: expect.stringMatching(/^product-/) },
  });
  expect(await approve(job.id)).toMatchObject({ status: 200, body: { status: 'sent' } });
  expect(graph.messages).toMatchObject([{ type: 'image', image: { caption: 'L-1 · Red, 8 cm' } }]);
  await reception.setPaused(owner, (await conversation()).id, false);
  await write('And a photo of L-2?');
  expect(await until('review')).toMatchObject({ reply: 'L-2 · Lamp' });
});

test.each([
  ['涉及付款账户、退款或投诉，请人工处理', ['I want a refund']],
  ['客户修改了一条消息，请在手机上查看', ['500 pcs of L-1, please', hiddenCorrection]],
])('what only a person can answer is acknowledged, and the chat is theirs: %s', async (reason, said) => {
  const { write, until, sent, state, jobs } = await open({ deliveryMode: 'automatic' });
  for (const body of said) await write(body);
  expect(await until('handoff')).toMatchObject({ reason: `已告知客户，等待人工：${reason}` });
  expect(models.calls()).toEqual([]);
  expect(await sent()).toHaveLength(1);
  await expect.poll(state).toMatchObject({ paused: true, needsHuman: true });
  // Until somebody resumes it, nothing is answered.
  const { length } = await jobs();
  await write('Hello?');
  await new Promise(setImmediate);
  expect(await jobs()).toHaveLength(length);
});

test('the day has an end, and then a person takes over', async () => {
  const { write, until, sent, state } = await open({ deliveryMode: 'automatic', dailyLimit: 1 });
  await write('Hello');
  await until('sent');
  await write('And your lamps?');
  expect(await until('handoff')).toMatchObject({ reason: '已达今日自动回复上限' });
  expect(await sent()).toHaveLength(1);
  expect(models.calls()).toHaveLength(1);
  await expect.poll(state).toMatchObject({ paused: true, reason: '已达今日自动回复上限' });
});

test('a person who writes silences reception, from the program and from the phone', async () => {
  const { write, until, channels, conversation, publish, state, reception, owner, accountId } = await open();
  await write('Hello');
  await until('review');
  const chat = await conversation();
  await channels.sendMessage(textFor(chat));
  expect(await until('cancelled')).toMatchObject({ reason: '业务员已从手机或软件回复，AI 已暂停' });
  const { revision } = await state();
  await channels.sendMessage(textFor(chat));
  expect(await state()).toMatchObject({ paused: true, revision });

  await reception.setPaused(owner, chat.id, false);
  await write('Hello again');
  await until('review');
  const typed = await buildMessage(database, chat, { direction: 'outbound', status: 'sent' });
  publish('message.live', accountId, typed);
  await until('cancelled');
  await expect.poll(state).toMatchObject({ paused: true });
});

test('a customer whose reply a person had confirmed is theirs, also if the program ended while it left', async () => {
  const { write, until, store, conversation, start, state, jobs } = await open({ provider: 'meta' });
  await write('Hello');
  const job = await until('review');
  await store.saveJob({ ...job, status: 'dispatching', reviewed: true });
  const left = { direction: 'outbound', status: 'accepted', providerMessageId: job.id } as const;
  await buildMessage(database, await conversation(), { ...left, clientMessageId: `reception-${job.id}` });
  const next = await start();
  expect(await jobs()).toMatchObject([{ status: 'sent', reason: '已核实发送记录' }]);
  expect(await state()).toMatchObject({ paused: true, needsHuman: true });
  await next.stop?.();
});

test('a short loss of the connection delays the reply, a lost login hands it over', async () => {
  const { write, until, repository, publish, accountId, channels, state, clock } = await open();
  const loseConnection = async (status: 'reconnecting' | 'logged_out') =>
    publish('account.connection.changed', accountId, await repository.updateAccountStatus(accountId, status));
  await write('Hello');
  const { reply } = await until('review');
  await clock.pass(200_000);
  await loseConnection('reconnecting');
  expect(await until('retrying')).toMatchObject({ reason: '等待 WhatsApp 重连后自动回复' });
  await clock.pass(10_000);
  await channels.connect(accountId);
  // The same words: nobody pays for them a second time.
  expect(await until('review')).toMatchObject({ reply });
  expect(models.calls()).toHaveLength(1);
  await loseConnection('logged_out');
  await until('cancelled');
  await expect.poll(state).toMatchObject({ paused: true, reason: expect.stringContaining('重新连接') });
});

test('with an account goes all that reception knew of it', async () => {
  const { write, until, reception, owner, accountId, jobs, store, removal, repository } = await open();
  await write('Hello');
  await until('review');
  const { impactToken } = await removal.preview(owner, accountId);
  const confirmation = (await repository.accountOfAnyOwner(accountId))?.name;
  const request = { requestId: randomUUID(), confirmation, acknowledged: true, impactToken };
  await removal.remove(owner, accountId, request);
  expect([await jobs(), await store.states(owner)]).toEqual([[], []]);
  expect(await reception.settings(owner)).toMatchObject({ enabled: true, accountIds: [] });
});
