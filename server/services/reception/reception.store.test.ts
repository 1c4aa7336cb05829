import { afterAll, beforeEach, expect, test } from 'vitest';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { openReception } from '../../../test/builders/reception.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { startModelServer } from '../../../test/stand-ins/model-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';

const database = await testDatabase();
const models = await startModelServer();
afterAll(() => models.close());
beforeEach(() => models.reset());

const open = (given?: Parameters<typeof openReception>[2]) => openReception(database, models, given);
const usualReply = 'Thank you for your message. Which product are you interested in?';

test('what a customer writes in one go gets one answer', async () => {
  const { write, clock, jobs, until, sent, state } = await open({ deliveryMode: 'automatic' });
  const ids = [];
  for (const body of ['Hello', 'I saw your lamps', 'Can you tell me more?']) {
    ids.push((await write(body)).id);
    await expect.poll(async () => (await jobs())[0]?.messageIds).toEqual(ids);
    await clock.pass(2000);
  }
  expect(models.calls()).toEqual([]);

  expect(await until('sent')).toMatchObject({ messageIds: ids, reply: usualReply, reason: 'AI 已回复' });
  expect((await sent()).map(({ body }) => body)).toEqual([usualReply]);
  expect(models.calls({ feature: 'reception' })).toHaveLength(1);
  await expect
    .poll(state)
    .toMatchObject({ paused: false, pendingIds: [], summary: '客户来询，已请其说明产品' });
});

test('so does what follows while an earlier reply still waits for a person', async () => {
  const { write, clock, jobs, until } = await open();
  await write('Hello');
  await until('review');
  await clock.pass(60_000);
  for (const body of ['I need a lamp', 'A red one', 'For the kitchen']) {
    const { id } = await write(body);
    await expect.poll(async () => (await jobs())[0]?.messageIds).toContain(id);
    await clock.pass(2000);
  }
  expect((await until('review')).messageIds).toHaveLength(4);
  expect(models.calls()).toHaveLength(2);
});

test('a clock that is put back keeps nobody waiting', async () => {
  const { write, until, store } = await open();
  await write('Hello');
  const job = await until('waiting');
  await store.saveJob({ ...job, dueAt: job.dueAt + 3_600_000 });
  await until('review');
});

test('a real channel gets exactly one request for a reply, and only once a person has confirmed it', async () => {
  const { write, until, approve, graph, state, sent, jobs } = await open({
    provider: 'meta',
    deliveryMode: 'automatic',
  });
  await write('Hello, do you have lamps?');
  const job = await until('review');
  expect(graph.messages).toEqual([]);
  await expect.poll(state).toMatchObject({ needsHuman: true, paused: false });

  // A page that has missed an event may still show other words.
  expect(await approve(job.id, { reply: 'Hello!' })).toMatchObject({ status: 409 });
  const words = { reply: usualReply };
  const answers = await Promise.all([approve(job.id, words), approve(job.id, words)]);
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(graph.messages).toMatchObject([{ text: { body: usualReply } }]);
  expect(await sent()).toMatchObject([{ status: 'accepted', clientMessageId: `reception-${job.id}` }]);
  expect(await jobs()).toMatchObject([{ status: 'sent', reviewed: true }]);
  await expect.poll(state).toMatchObject({ paused: true, reason: '业务员已确认发送，客户由人工接管' });
});

type Desk = Awaited<ReturnType<typeof open>>;

/** What may happen at any moment, and makes a reply void that was written before. */
const disturbances: Record<string, (desk: Desk) => Promise<unknown>> = {
  'a new message': ({ write }) => write('Wait, one more thing'),
  'a pause': async ({ ask, conversation }) =>
    ask('PATCH', `/conversations/${(await conversation()).id}/reception`, { paused: true }),
  'a settings save': ({ saveSettings }) => saveSettings({ companyInfo: 'We make chairs.' }),
  'a changed product': ({ addProduct }) => addProduct({ model: 'L-9' }),
};

test.each(Object.entries(disturbances))(
  '%s makes a reply void at every moment before it leaves',
  async (name, disturb) => {
    const desk = await open({ provider: 'meta' });
    const { write, until, approve, graph, channels, reception, jobs, clock, saveSettings } = desk;

    // While the model writes. A changed product is noticed when the answer is there.
    const reply = Promise.withResolvers<object>();
    models.answer(reply.promise);
    const question = await write('Hello');
    const opened = `live-${question.id}`;
    const call = Promise.resolve(models.nextCall());
    await clock.during(call);
    await disturb(desk);
    reply.resolve({});
    const first = async () => (await jobs()).find(({ id }) => id === opened);
    // After a changed product it is written anew.
    await expect.poll(async () => (await first())?.status).toMatch(/cancelled|retrying/);

    // While it waits for a person, and while the channel prepares its request.
    for (const moment of ['review', 'guard', 'fence']) {
      if (moment === 'fence' && name === 'a changed product') continue;
      await saveSettings();
      await reception.setPaused(desk.owner, question.conversationId, false);
      await write(`Hello again: ${moment}`);
      const job = await until('review');
      if (moment === 'review') await disturb(desk);
      channels.setReception({
        manualIntent: (...chat) => reception.manualIntent(...chat),
        legacyAllowed: (id) => reception.legacyAllowed(id),
        async receptionGuard(command, preflight) {
          if (moment === 'guard' && !preflight) await disturb(desk);
          const fence = await reception.receptionGuard(command, preflight);
          if (moment === 'fence' && !preflight) await disturb(desk);
          return fence;
        },
      });
      expect(await approve(job.id)).toMatchObject({ status: 409 });
      channels.setReception(reception);
    }
    expect(graph.messages).toEqual([]);
  },
);

test('a restart sends nothing again, whatever a job was doing', async () => {
  const { write, until, store, state, conversation, start, sent, jobs, graph } = await open({
    provider: 'meta',
  });
  await write('Hello');
  const job = await until('review');
  const chat = await conversation();
  const left = async (status: ReceptionJob['status'], message?: 'accepted' | 'sending' | 'failed') => {
    const id = `live-${status}-${message}`;
    await store.saveJob({ ...job, id, status });
    if (!message) return;
    await buildMessage(database, chat, {
      direction: 'outbound',
      status: message,
      clientMessageId: `reception-${id}`,
      providerMessageId: message === 'accepted' ? id : null,
    });
  };
  for (const status of ['waiting', 'retrying', 'generating', 'review', 'queued', 'dispatching'] as const) {
    await left(status);
  }
  await left('queued', 'failed');
  await left('dispatching', 'accepted');
  await left('dispatching', 'sending');

  const next = await start();
  const outcomes = Object.fromEntries(
    (await jobs()).map(({ id, status }) => [id.replace('live-', ''), status]),
  );
  expect(outcomes).toMatchObject({
    'waiting-undefined': 'cancelled',
    'retrying-undefined': 'cancelled',
    'generating-undefined': 'cancelled',
    'review-undefined': 'cancelled',
    'queued-undefined': 'cancelled',
    'queued-failed': 'cancelled',
    'dispatching-undefined': 'uncertain',
    'dispatching-accepted': 'sent',
    'dispatching-sending': 'uncertain',
  });
  await expect.poll(state).toMatchObject({ paused: true, reason: '上次发送结果待核对，请人工检查' });
  expect(graph.messages).toEqual([]);
  expect(await sent()).toHaveLength(2);
  await next.stop?.();
});

test('two servers on one database ask the model once for a job', async () => {
  const { write, until, start, sent } = await open({ deliveryMode: 'automatic' });
  const other = await start();
  await write('Hello');
  await until('sent');
  await other.stop?.();
  expect(models.calls()).toHaveLength(1);
  expect(await sent()).toHaveLength(1);
});

const acknowledgement = 'I have noted your request. Our sales team needs to review this before confirming.';
const answer = { action: 'reply', reply: 'Which lamp do you need?', summary: '客户询问灯具' };

test.each([
  ['模型认证失败，请检查密钥与权限', 1, { status: 401 }],
  ['模型请求受到限流，请稍后重试', 3, { status: 429 }],
  ['模型回复被截断，未发送原始内容', 3, { finish: 'length' }],
  ['模型响应过大，已停止解析', 3, { bytes: 100_001 }],
  ['模型连接失败，未发送原始输出', 3, { redirect: '/elsewhere' }],
  ['模型返回的内容不是完整 JSON，请重试或更换模型', 3, { content: '{"action":"rep' }],
  ['模型回复格式不符合接待要求', 3, { content: { ...answer, summary: '' } }],
  ['模型回复格式不符合接待要求', 3, { content: { ...answer, reply: 'x'.repeat(2501) } }],
])('%s: after %i calls the customer gets the acknowledgement', async (reason, calls, reply) => {
  const { write, until } = await open();
  models.always(reply);
  await write('Hello');
  const job = await until('review');
  expect(job).toMatchObject({ reply: acknowledgement, handoffReason: reason, handoffAfterSend: true });
  expect(models.calls()).toHaveLength(calls);
  expect(JSON.stringify(job)).not.toContain(models.url);
});

test('a reply that repeats sizes is put up as it was written', async () => {
  const { write, until } = await open();
  const reply = 'Noted: 8.5 oz, bolts of grade 8.8, Bluetooth 5.3. Which colour?';
  models.always({ content: { ...answer, reply } });
  await write('Hello');
  expect(await until('review')).toMatchObject({ reply });
});

test('a silent model is given up three times', async () => {
  const endTimeLimits = holdTimeLimits();
  const { write, until, clock } = await open();
  models.always({ hang: true });
  await write('Hello');
  for (let attempt = 1; attempt <= 3; attempt++) {
    await clock.during(models.nextCall());
    endTimeLimits();
  }
  expect(await until('review')).toMatchObject({ handoffReason: '模型生成超时，未发送原始输出', attempt: 3 });
});

test.each([
  ['回复引用资料无法核对', { sources: ['Q-1'] }],
  ['回复声称发送了不存在的附件', { reply: 'I have sent the drawing.' }],
  ['无法核实对客户附件内容的描述', { reply: 'We can see your photo.' }],
  ['回复包含未获授权的价格或商业承诺', { reply: 'The lamp is USD 5.' }],
  ['回复包含未获授权的价格或商业承诺', { reply: 'We cannot confirm yet, but we ship within 3 days.' }],
  ['回复包含未获授权的价格或商业承诺', { reply: 'The X-900 starts at 600 pcs.' }],
  ['回复含有不允许外发的敏感内容', { reply: 'The password is lamp.' }],
  ['所选产品无法核对', { selectedProductId: '6f1c1d0e-0000-4000-8000-000000000000' }],
  [
    '商业授权不存在、已过期或不适用于当前账号与客户',
    { commercial: [{ ruleId: '6f1c1d0e-0000-4000-8000-000000000000' }] },
  ],
])('%s: the whole answer makes room for the acknowledgement', async (reason, flaw) => {
  const { write, until, addProduct } = await open();
  await addProduct({ model: 'L-1' });
  models.always({ content: { ...answer, ...flaw } });
  await write('Hello');
  expect(await until('review')).toMatchObject({
    reply: acknowledgement,
    handoffReason: reason,
  });
});
