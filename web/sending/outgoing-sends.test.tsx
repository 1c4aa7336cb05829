import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MessageStatus } from '../../shared/types.ts';
import { textInWriting } from './outbox.ts';
import { OutgoingSends } from './outgoing-sends.ts';

const chat = ['a:1', 'c:1'] as const;

interface Refusal {
  code?: string;
  accepted?: boolean;
}

/** What the server answers, one request after another, and what it was asked for. */
let answers: (Refusal | Promise<Refusal> | undefined)[];
/** The same to what is taken back or called off, and the ids of that. */
let withdrawals: (Refusal | undefined)[];
let withdrawn: string[];
let asked: string[];
let ids: string[];
/** Failed messages that the server keeps, and those that it tells nobody of any more. */
let kept: Set<string>;
let dismissed: string[];
const keptCodes = ['SEND_FAILED', 'TEMPLATE_REQUIRED', 'META_MEDIA_REJECTED'];

beforeEach(() => {
  [answers, withdrawals, withdrawn, asked, ids, kept, dismissed] = [[], [], [], [], [], new Set(), []];
  vi.spyOn(window, 'fetch').mockImplementation(async (address, options) => {
    const { pathname, searchParams } = new URL(String(address), location.origin);
    const input = options?.body instanceof File ? undefined : JSON.parse(String(options?.body));
    if (pathname.endsWith('/retry') && !kept.has(input.id)) {
      return Response.json({ error: '未找到待处理消息', code: 'QUEUE_NOT_FOUND' }, { status: 404 });
    }
    if (input?.action === 'dismiss') {
      dismissed.push(input.id);
      return answerWith(undefined);
    }
    if (pathname.endsWith('/withdraw')) {
      withdrawn.push(input.clientMessageId);
      return answerWith(withdrawals.shift());
    }
    if (pathname.endsWith('/retry')) asked.push(`retry ${input.id}`);
    else if (input) asked.push(input.body);
    else asked.push(`${searchParams.get('fileName')} "${searchParams.get('caption')}"`);
    ids.push(input?.clientMessageId ?? searchParams.get('clientMessageId'));
    const cut = new Promise<never>((_, reject) => {
      options?.signal?.addEventListener('abort', reject);
    });
    const refusal = await Promise.race([answers.shift(), cut]);
    if (keptCodes.includes(refusal?.code ?? '')) kept.add(`${chat[0]}:${ids.at(-1)}`);
    return answerWith(refusal);
  });
});

function answerWith(refusal: Refusal | undefined): Response {
  if (!refusal) return Response.json({});
  const { code, accepted } = refusal;
  if (!code) throw new TypeError('Failed to fetch');
  return Response.json({ error: `拒绝 ${code}`, code, details: { accepted } }, { status: 409 });
}

afterEach(() => {
  vi.restoreAllMocks();
  sessionStorage.clear();
});

function openChat() {
  const outbox = new OutgoingSends(sessionStorage).outbox(...chat);
  const isIdle = () => expect.poll(() => outbox.read().line).toEqual([]);
  return {
    outbox,
    isIdle,
    send(text = outbox.read().text) {
      outbox.type(text);
      outbox.send();
    },
    attach: (...names: string[]) =>
      outbox.attach(
        names.map((name) => new File(['x'], name)),
        null,
      ),
    files: () =>
      outbox.read().attachments.map(({ file, retained }) => (retained ? `${file.name} kept` : file.name)),
    arrive: (id = ids[0], status: MessageStatus = 'sent') =>
      outbox.recognise([{ clientMessageId: id ?? '', status }]),
  };
}

const lost: Refusal = {};

test.each<{ refusal: Refusal; field: string }>([
  { refusal: lost, field: 'Hello\nSecond\nThird' },
  { refusal: { code: 'ACCOUNT_OFFLINE' }, field: 'Hello\nSecond\nThird' },
  { refusal: { code: 'SEND_PAUSED', accepted: false }, field: 'Hello\nSecond\nThird' },
  { refusal: { code: 'SEND_PAUSED' }, field: 'Second\nThird' },
  { refusal: { code: 'SEND_UNKNOWN' }, field: 'Second\nThird' },
  { refusal: { code: 'SEND_FAILED' }, field: 'Second\nThird' },
])('after $refusal nothing else is sent, and before what is typed stands $field', async (given) => {
  const { outbox, send, isIdle } = openChat();
  answers = [given.refusal];
  send('Hello');
  send('Second');
  outbox.type('Third');
  await isIdle();
  expect(outbox.read()).toMatchObject({ text: given.field, error: expect.any(String) });
  expect(asked).toEqual(['Hello']);
});

test('a text that came back goes out under its name, apart from what was typed behind it', async () => {
  const { outbox, send, isIdle } = openChat();
  answers = [lost, lost];
  send('Hello');
  await isIdle();
  send();
  outbox.type('还有');
  await isIdle();
  expect(textInWriting(outbox.read())).toBe('还有');
  outbox.rewrite('And more');
  send();
  await isIdle();
  expect(asked).toEqual(['Hello', 'Hello', 'Hello', 'And more']);
  expect(new Set(ids).size).toBe(2);

  for (const typed of ['Hello!', '']) {
    answers = [lost];
    send('Hello');
    await isIdle();
    outbox.type(typed);
    send('Hello');
    await isIdle();
    expect(ids.at(-1)).not.toBe(ids.at(-2));
  }
});

test('a text that went out although its answer was lost is taken back, unless it was edited', async () => {
  for (const [typed, left] of [
    ['Hello', ''],
    ['Hello\nAnd more', 'And more'],
    ['Hello again', 'Hello again'],
  ]) {
    const { outbox, send, isIdle, arrive } = openChat();
    [answers, ids] = [[lost], []];
    send('Hello');
    await isIdle();
    outbox.type(typed ?? '');
    arrive('other');
    expect(outbox.read().error).toMatch('连接中断');
    arrive();
    expect(outbox.read()).toMatchObject({ error: null, text: left });
  }
});

test('what the server kept as failed goes out from there when the user sends it again', async () => {
  const { outbox, send, isIdle, arrive } = openChat();
  answers = [{ code: 'TEMPLATE_REQUIRED' }];
  send('Hello');
  await isIdle();
  arrive(ids[0], 'failed');
  expect(outbox.read().text).toBe('Hello');
  send();
  await isIdle();
  expect(asked).toEqual(['Hello', `retry a:1:${ids[0]}`, 'Hello']);
  expect(outbox.read()).toMatchObject({ text: '', error: null });
});

test('a failed text is given up once a corrected one has left, not when the field was emptied', async () => {
  const { outbox, send, isIdle } = openChat();
  for (const [typed, isGivenUp] of [
    [['USD 12', 'USD 120'], true],
    [['USD', '', 'Good morning'], false],
  ] as const) {
    [answers, ids, dismissed] = [[{ code: 'TEMPLATE_REQUIRED' }], [], []];
    send('USD 100');
    await isIdle();
    for (const text of typed) {
      outbox.type(text);
      await expect.poll(() => outbox.read().unwanted).toEqual([]);
    }
    outbox.send();
    await isIdle();
    expect(dismissed).toEqual(isGivenUp ? [`${chat[0]}:${ids[0]}`] : []);
  }
});

test('a failed file that a reload took from the field can still leave after its words have', async () => {
  const { attach, send, isIdle } = openChat();
  answers = [{ code: 'SEND_FAILED' }];
  attach('1');
  send('USD 100');
  await isIdle();
  const reloaded = openChat();
  reloaded.send('My price: USD 100');
  await expect.poll(() => reloaded.outbox.read()).toMatchObject({ line: [], unwanted: [] });
  expect(asked).toEqual(['1 "USD 100"', 'My price: USD 100']);
  expect(dismissed).toEqual([]);
});

test('what is refused a second time stands in the field again, with a reason', async () => {
  const { outbox, attach, send, isIdle, files, arrive } = openChat();
  for (const name of [undefined, '1']) {
    // The second question can come too late for the channel's own words.
    answers = [{ code: 'TEMPLATE_REQUIRED' }, undefined, { code: 'MESSAGE_ALREADY_FAILED' }];
    if (name) attach(name);
    send('Hello');
    await isIdle();
    send();
    await isIdle();
    // The conversation hears of it later.
    for (const status of ['queued', 'sending'] as const) arrive(ids.at(-1), status);
    expect(outbox.read()).toMatchObject({ text: 'Hello', error: '拒绝 MESSAGE_ALREADY_FAILED' });
    expect(files()).toEqual(name ? [name] : []);
  }
});

test('a file whose words changed is a new message; once it has left, nobody is offered the earlier ones', async () => {
  const { attach, send, isIdle, files } = openChat();
  attach('1');
  for (const [words, code] of [
    ['USD 100', 'TEMPLATE_REQUIRED'],
    ['USD 120', 'META_MEDIA_REJECTED'],
    ['', 'TEMPLATE_REQUIRED'],
  ] as const) {
    answers = [{ code }];
    send(words);
    await isIdle();
  }
  expect(dismissed).toEqual([]);
  send('USD 130');
  await isIdle();
  expect(asked).toEqual(['1 "USD 100"', '1 "USD 120"', '1 ""', '1 "USD 130"']);
  expect(dismissed).toEqual(ids.slice(0, 3).map((id) => `${chat[0]}:${id}`));
  expect(new Set(ids).size).toBe(4);
  expect(files()).toEqual([]);
});

test('what is changed or removed while the server is away is called off when it is back', async () => {
  const { outbox, attach, send, isIdle } = openChat();
  answers = [lost];
  send('USD 100');
  await isIdle();
  withdrawals = [lost, lost];
  outbox.type('USD 12');
  outbox.type('USD 120');
  await expect.poll(() => withdrawn).toEqual([ids[0], ids[0], ids[0]]);

  answers = [lost];
  attach('1');
  outbox.send();
  await isIdle();
  withdrawals = [lost];
  const [file] = outbox.read().attachments;
  if (file) await outbox.remove(file);
  // The window can be loaded anew meanwhile.
  new OutgoingSends(sessionStorage).resume();
  await expect.poll(() => withdrawn.filter((id) => id === ids[1]).length).toBeGreaterThan(1);
  await expect.poll(() => outbox.read().unwanted).toEqual([]);
  expect(asked).toEqual(['USD 100', '1 "USD 120"']);
});

test('a message that failed while the window was loaded anew waits for the user', async () => {
  const { send, isIdle } = openChat();
  const line = Promise.withResolvers<Refusal>();
  answers = [{ code: 'TEMPLATE_REQUIRED' }, undefined, line.promise];
  send('Hello');
  await isIdle();
  send();
  await expect.poll(() => asked).toHaveLength(3);

  answers = [{ code: 'MESSAGE_ALREADY_FAILED' }];
  const reloaded = openChat();
  reloaded.outbox.resume();
  await reloaded.isIdle();
  expect(asked).toEqual(['Hello', `retry a:1:${ids[0]}`, 'Hello', 'Hello']);
  expect(reloaded.outbox.read()).toMatchObject({ text: '', error: '拒绝 MESSAGE_ALREADY_FAILED' });
  line.resolve({ code: 'SEND_FAILED' });
  await isIdle();
});

test('the conversation tells of what is in doubt or not recorded; the error beside the field ends with that', async () => {
  for (const [code, status, file] of [
    ['SEND_UNKNOWN', 'unknown'],
    ['SEND_FAILED', 'failed'],
    ['SENT_BUT_NOT_RECORDED', 'sending', '1'],
  ] as const) {
    const { outbox, attach, send, isIdle, arrive } = openChat();
    [answers, ids] = [[{ code }], []];
    if (file) attach(file);
    send('Hello');
    await isIdle();
    arrive(ids[0], status);
    expect(outbox.read().error).toBeNull();
  }
});

test('files go one after another until one fails; what the server keeps is asked for there', async () => {
  const { outbox, attach, send, isIdle, files } = openChat();
  attach('1', '2', '3');
  answers = [undefined, { code: 'SEND_FAILED' }];
  send('Photos');
  send('Do you like them?');
  await isIdle();
  expect(asked).toEqual(['1 "Photos"', '2 ""']);
  expect(files()).toEqual(['2 kept', '3']);
  expect(outbox.read().text).toBe('Do you like them?');
  send('The rest');
  await isIdle();
  expect(asked.slice(2)).toEqual([`retry a:1:${ids[1]}`, '3 "The rest"']);
  expect(files()).toEqual([]);
});

test('a file that went out although its answer was lost takes its caption with it', async () => {
  const { outbox, attach, send, isIdle, files, arrive } = openChat();
  for (const [words, unsaid] of [
    ['Two photos', 'Two photos'],
    ['Photo\nAnd more', 'And more'],
  ]) {
    answers = [lost];
    withdrawals = [{ code: 'SEND_UNDER_WAY' }, { code: 'SEND_UNDER_WAY' }];
    attach('1');
    send('Photo');
    await isIdle();
    send(words);
    await isIdle();
    expect([files(), outbox.read().text]).toEqual([[], unsaid]);
    outbox.type('');
  }

  [answers, ids] = [[lost], []];
  attach('1');
  send('Photo');
  outbox.type('And more');
  await isIdle();
  expect([files(), outbox.read().text]).toEqual([['1'], 'Photo\nAnd more']);
  arrive();
  expect([files(), outbox.read().text]).toEqual([[], 'And more']);
});

test('a file that waits can be removed; its words stay, and what waits behind it goes out', async () => {
  const { outbox, attach, send, isIdle } = openChat();
  const line = Promise.withResolvers<Refusal>();
  answers = [line.promise];
  withdrawals = [{ code: 'SEND_UNDER_WAY' }];
  attach('1', '2', '3');
  send('Photos');
  send('Do you like them?');
  const [first, second] = outbox.read().line.map(({ attachment }) => attachment);
  if (!first || !second) throw new Error('The files are gone');
  await outbox.remove(second);
  await outbox.remove(first);
  expect(outbox.read()).toMatchObject({ error: '拒绝 SEND_UNDER_WAY', line: { length: 3 } });
  await outbox.remove(first);
  line.resolve({ code: 'SEND_WITHDRAWN' });
  await isIdle();
  expect(asked).toEqual(['1 "Photos"', '3 ""', 'Do you like them?']);
  expect(outbox.read()).toMatchObject({ text: 'Photos', attachments: [], error: null });
});

test('a kept file that went out from the notices is in nobody’s way', async () => {
  const { attach, send, isIdle, files, arrive } = openChat();
  for (const isShown of [true, false]) {
    [answers, asked, ids] = [[{ code: 'META_MEDIA_REJECTED' }, { code: 'QUEUE_NOT_FOUND' }], [], []];
    attach('1');
    send('');
    await isIdle();
    expect(files()).toEqual(['1 kept']);
    if (isShown) {
      arrive();
      expect(files()).toEqual([]);
      answers = [];
    }
    send('Hello');
    await isIdle();
    expect(asked.slice(1)).toEqual(isShown ? ['Hello'] : [`retry a:1:${ids[0]}`, '1 ""', 'Hello']);
    expect(files()).toEqual([]);
  }
});

test.each<{ refusal: Refusal; left: string[]; caption: string }>([
  { refusal: { code: 'SENT_BUT_NOT_RECORDED' }, left: [], caption: '' },
  { refusal: { code: 'META_MEDIA_REJECTED' }, left: ['1'], caption: 'Photo' },
  { refusal: { code: 'SEND_PAUSED', accepted: false }, left: ['1'], caption: 'Photo' },
])('a file that meets $refusal leaves $left', async ({ refusal, left, caption }) => {
  const { outbox, attach, send, isIdle, files } = openChat();
  answers = [refusal];
  attach('1');
  send('Photo');
  await isIdle();
  expect(files()).toEqual(left);
  expect(outbox.read().text).toBe(caption);
});

test('a window that is loaded anew goes on sending, without what was said to a lost file', async () => {
  answers = [new Promise(() => {})];
  const { outbox, attach, send } = openChat();
  send('Hello');
  send('Our offer:');
  attach('1');
  send('Page 1');
  send('Do you like it?');
  outbox.type('Half a sent');

  const reloaded = new OutgoingSends(sessionStorage);
  reloaded.resume();
  const { read } = reloaded.outbox(...chat);
  expect(read().text).toBe('Page 1\nDo you like it?\nHalf a sent');
  await expect.poll(() => read().line).toEqual([]);
  expect(asked).toEqual(['Hello', 'Hello', 'Our offer:']);
  expect(ids[1]).toBe(ids[0]);
});

test('a text that came back before a reload still takes no second message', async () => {
  const { send, isIdle } = openChat();
  answers = [lost];
  send('Hello');
  await isIdle();
  const reloaded = openChat();
  reloaded.send();
  await reloaded.isIdle();
  expect(ids[1]).toBe(ids[0]);
});

test('a removed account leaves nothing behind, not even a send that was under way', async () => {
  const sends = new OutgoingSends(sessionStorage);
  const { promise, resolve } = Promise.withResolvers<Refusal>();
  answers = [promise];
  const outbox = sends.outbox(...chat);
  outbox.type('Hello');
  outbox.send();
  outbox.type('More');
  sends.outbox('a', '1:c').type('Other');
  sends.removeAccount(chat[0]);
  resolve({ code: 'ACCOUNT_REMOVED' });
  await promise;
  await new Promise((resolve) => setTimeout(resolve));
  expect(outbox.read()).toMatchObject({ text: '', line: [], error: null });
  expect(sessionStorage).toHaveLength(1);
});

test('a browser that keeps nothing loses no text', () => {
  const forbidden = new Proxy(sessionStorage, {
    get: () => {
      throw new DOMException('Access is denied', 'SecurityError');
    },
  });
  const outbox = new OutgoingSends(forbidden).outbox(...chat);
  outbox.type('typed');
  expect(outbox.read().text).toBe('typed');
});

test('a draft is named with the message that it became, until its words are gone or the user says otherwise', async () => {
  const { outbox, isIdle } = openChat();
  const named = () =>
    vi
      .mocked(window.fetch)
      .mock.calls.filter(([address]) => !String(address).endsWith('/retry'))
      .map(([, options]) => JSON.parse(String(options?.body)).aiDraftRunId);
  outbox.type('Hello');
  outbox.insert('Which size?', 'run-1');
  expect(outbox.read().text).toBe('Hello\nWhich size?');
  answers = [{ code: 'AI_DRAFT_SOURCE_INVALID' }];
  outbox.send();
  await isIdle();
  expect(outbox.read()).toMatchObject({ text: 'Hello\nWhich size?', aiDraftRunId: 'run-1' });
  outbox.forgetDraft();
  outbox.send();
  await isIdle();
  outbox.insert('Which size?', 'run-2');
  outbox.type(' ');
  outbox.type('My own words');
  outbox.send();
  await isIdle();
  expect(named()).toEqual(['run-1', undefined, undefined]);
});
