import { expect, test } from 'vitest';
import { ApiError } from '../api/request.ts';
import { OutgoingSendStore, type OutgoingText } from './outgoing-sends.ts';
import { UnsentDraftStore } from './unsent-drafts.ts';

const chat = ['a:1', 'c:1'] as const;

function refusal(code: string, accepted?: boolean) {
  return new ApiError(`${code}!`, { code, status: 409, accepted });
}

/** A conversation whose sends end as planned, one outcome after another. */
function openChat(...outcomes: (ApiError | undefined)[]) {
  const drafts = new UnsentDraftStore(undefined);
  const sends = new OutgoingSendStore(drafts);
  const texts: OutgoingText[] = [];
  const log: string[] = [];
  let sent = 0;
  async function next(entry: string) {
    log.push(entry);
    const outcome = outcomes.shift();
    if (outcome) throw outcome;
  }
  const onSent = () => {
    sent += 1;
  };
  return {
    drafts,
    sends,
    texts,
    log,
    sent: () => sent,
    sendText: (body: string) => {
      drafts.save(...chat, body);
      const send = (text: OutgoingText) => {
        texts.push(text);
        return next(body);
      };
      return sends.sendText(...chat, { body }, { send, onSent });
    },
    sendFiles: (body = '') =>
      sends.send(
        ...chat,
        { body, revision: drafts.revision(...chat) },
        {
          send: ({ file }, caption) => next(`${file.name} "${caption}"`),
          retry: (jobId) => next(`retry ${jobId}`),
          onSent,
        },
      ),
    attach: (...names: string[]) =>
      sends.updateItems(...chat, () => names.map((name) => ({ id: name, file: new File(['x'], name) }))),
    files: () => sends.read(...chat).items.map(({ id, retained }) => (retained ? `${id} kept` : id)),
  };
}

test.each<{ failure: ApiError; isBack: boolean }>([
  { failure: refusal('NETWORK_UNAVAILABLE'), isBack: true },
  { failure: refusal('ACCOUNT_OFFLINE'), isBack: true },
  { failure: refusal('SEND_PAUSED', false), isBack: true },
  { failure: refusal('SEND_PAUSED'), isBack: false },
  { failure: refusal('SEND_UNKNOWN'), isBack: false },
  { failure: refusal('SEND_FAILED'), isBack: false },
])('a text that fails with $failure.code is back in the field: $isBack', async ({ failure, isBack }) => {
  const { drafts, sends, sendText, sent } = openChat(failure);
  await sendText('Hello');
  expect(drafts.read(...chat)).toBe(isBack ? 'Hello' : '');
  expect(sends.read(...chat)).toMatchObject({ inFlight: false, error: failure.message });
  expect(sent()).toBe(0);
});

test('a failed text goes out again under its id, an edited one under a new one', async () => {
  const { drafts, sends, texts, sendText } = openChat(refusal('OFFLINE'), refusal('OFFLINE'));
  await sendText('Hello');
  const again = { send: async (text: OutgoingText) => texts.push(text), onSent: () => {} };
  await sends.sendText(...chat, { body: 'Hello' }, again);
  expect(texts[1]).toEqual(texts[0]);

  await sendText('Hello');
  drafts.save(...chat, 'Hello!');
  drafts.save(...chat, 'Hello');
  await sends.sendText(...chat, { body: 'Hello' }, again);
  expect(texts[3]?.clientMessageId).not.toBe(texts[2]?.clientMessageId);
});

test('a text that went out although its answer was lost is taken back, unless it was edited', async () => {
  for (const edited of [undefined, 'Hello again']) {
    const { drafts, sends, texts, sendText } = openChat(refusal('NETWORK_UNAVAILABLE'));
    await sendText('Hello');
    if (edited) drafts.save(...chat, edited);
    const clientMessageId = texts[0]?.clientMessageId ?? '';
    sends.recognise(...chat, [
      { clientMessageId: 'other', status: 'sent' },
      { clientMessageId, status: 'failed' },
    ]);
    expect(sends.read(...chat).error).toBe('NETWORK_UNAVAILABLE!');
    sends.recognise(...chat, [{ clientMessageId, status: 'sent' }]);
    expect(sends.read(...chat).error).toBeNull();
    expect(drafts.read(...chat)).toBe(edited ?? '');
  }
});

test('the conversation tells of a text in doubt; the error beside the field ends with that', async () => {
  for (const status of ['unknown', 'failed'] as const) {
    const { sends, texts, sendText } = openChat(refusal('SEND_UNKNOWN'));
    await sendText('Hello');
    sends.recognise(...chat, [{ clientMessageId: texts[0]?.clientMessageId ?? '', status }]);
    expect(sends.read(...chat).error).toBeNull();
  }
});

test('what is typed while a text is sent stays, whatever becomes of the text', async () => {
  const { drafts, sendText } = openChat(refusal('OFFLINE'));
  const sending = sendText('Hello');
  expect(drafts.read(...chat)).toBe('');
  drafts.save(...chat, 'And one more thing');
  expect(await sendText('A second one')).toBe(false);
  drafts.save(...chat, 'And one more thing');
  await sending;
  expect(drafts.read(...chat)).toBe('And one more thing');
});

test('files go one after another until one fails; what the server keeps is asked for there', async () => {
  const { drafts, sends, log, sent, attach, files, sendFiles } = openChat(undefined, refusal('SEND_FAILED'));
  attach('1', '2', '3');
  drafts.save(...chat, 'Photos');
  await sendFiles('Photos');
  expect(log).toEqual(['1 "Photos"', '2 ""']);
  expect(files()).toEqual(['2 kept', '3']);
  expect(drafts.read(...chat)).toBe('');
  expect(sends.read(...chat)).toMatchObject({
    inFlight: false,
    error: 'SEND_FAILED!',
    uploadingId: undefined,
  });

  await sendFiles('The rest');
  expect(log.slice(2)).toEqual(['retry a:1:2', '3 "The rest"']);
  expect(files()).toEqual([]);
  expect(sent()).toBe(3);
});

test.each<{ failure: ApiError; left: string[]; caption: string; sent: number }>([
  { failure: refusal('SENT_BUT_NOT_RECORDED'), left: [], caption: '', sent: 1 },
  { failure: refusal('META_MEDIA_REJECTED'), left: ['1 kept'], caption: '', sent: 0 },
  { failure: refusal('SEND_PAUSED', false), left: ['1'], caption: 'Photo', sent: 0 },
])('a file that fails with $failure.code leaves $left', async ({ failure, left, caption, sent }) => {
  const opened = openChat(failure);
  opened.attach('1');
  opened.drafts.save(...chat, 'Photo');
  await opened.sendFiles('Photo');
  expect(opened.files()).toEqual(left);
  expect(opened.drafts.read(...chat)).toBe(caption);
  expect(opened.sent()).toBe(sent);
});

test('a removed account leaves nothing behind, not even a send that was under way', async () => {
  const { drafts, sends, sendText } = openChat(refusal('OFFLINE'));
  const sending = sendText('Hello');
  sends.removeAccount(chat[0]);
  await sending;
  expect(drafts.read(...chat)).toBe('');
  expect(sends.read(...chat)).toEqual({ items: [], inFlight: false, error: null });
  expect(await sendText('Hello')).toBe(false);
});
