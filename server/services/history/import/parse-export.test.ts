import { describe, expect, test } from 'vitest';
import { type DateOrder, phoneHistoryMaxBytes } from '../../../../shared/history/history-records.ts';
import { historyPreview, parseWhatsAppHistoryAsync } from './parse-export.ts';

const now = Date.parse('2027-01-02T12:00:00Z');

/** The messages as "time sender: body", and the two counts. */
async function read(lines: string[], timeZone = 'UTC', dateOrder: DateOrder = 'dmy') {
  const history = await parseWhatsAppHistoryAsync(lines.join('\r\n'), dateOrder, { now, timeZone });
  return {
    messages: history.messages.map(({ occurredAt, sender, body }) => `${occurredAt} ${sender}: ${body}`),
    system: history.systemLines,
    unrecognized: history.unrecognizedLines,
  };
}

test.each([
  [
    'an iPhone in English',
    'America/New_York',
    [
      '\u200e[10/15/26, 8:55:12\u202fAM] WhatsApp: \u200eMessages and calls are end-to-end encrypted.',
      '[10/15/26, 8:55:12\u202fPM] Ana: Hello: how are you?',
      '',
      '  and your family?',
      '\u200e[10/16/26, 12:05:00\u202fAM] Li Wei: \u200e<attached: 00000012-PHOTO.jpg>',
    ],
    [
      '2026-10-16T00:55:12.000Z Ana: Hello: how are you?\n  and your family?',
      '2026-10-16T04:05:00.000Z Li Wei: \u200e<attached: 00000012-PHOTO.jpg>',
    ],
    [1, 0],
  ],
  [
    'an iPhone in Chinese',
    'Asia/Shanghai',
    [
      '[2026/10/15 上午8:55:12] WhatsApp: 消息和通话已进行端到端加密。',
      '[2026/10/15 上午8:55:12] 张伟: 你好',
      '[2026/10/15 下午12:01:02] Ana: 好的',
    ],
    ['2026-10-15T00:55:12.000Z 张伟: 你好', '2026-10-15T04:01:02.000Z Ana: 好的'],
    [1, 0],
  ],
  [
    'an Android phone in English',
    'Europe/Berlin',
    [
      '15/10/2026, 08:50 - Messages and calls are end-to-end encrypted. Tap to learn more.',
      '15/10/2026, 08:55 - Ana: IMG-0001.jpg (file attached)',
      'for you - look: nice',
      '15/10/2026, 08:56 - Ana changed her phone number',
      '15/10/2026, 08:57 - Li Wei: missed voice call',
    ],
    [
      '2026-10-15T06:55:00.000Z Ana: IMG-0001.jpg (file attached)\nfor you - look: nice',
      '2026-10-15T06:57:00.000Z Li Wei: missed voice call',
    ],
    [1, 1],
  ],
  [
    'an Android phone in Chinese',
    'Asia/Shanghai',
    ['2026/10/15 20:55 - 张伟: 你好', '2026/10/16 8:05 下午 – Ana: 好的', '2026/10/16 下午8:06 - Ana: 谢谢'],
    [
      '2026-10-15T12:55:00.000Z 张伟: 你好',
      '2026-10-16T12:05:00.000Z Ana: 好的',
      '2026-10-16T12:06:00.000Z Ana: 谢谢',
    ],
    [0, 0],
  ],
  [
    'WhatsApp Web',
    'Asia/Kolkata',
    ['[8:55 AM, 10/15/2026] Ana: hello', '[8:55 PM, 10/15/2026] Li Wei: hi'],
    ['2026-10-15T03:25:00.000Z Ana: hello', '2026-10-15T15:25:00.000Z Li Wei: hi'],
    [0, 0],
  ],
  [
    'two phones in one file',
    'UTC',
    [
      '15/10/2026, 08:55 - Ana: hello',
      '15/10/2026, 08:56 - Li Wei: hi',
      '16-10-2026 08:55 - Ana Lima: the sample?',
      '16-10-2026 08:56 - Li Wei: has left',
    ],
    [
      '2026-10-15T08:55:00.000Z Ana: hello',
      '2026-10-15T08:56:00.000Z Li Wei: hi',
      '2026-10-16T08:55:00.000Z Ana Lima: the sample?',
      '2026-10-16T08:56:00.000Z Li Wei: has left',
    ],
    [0, 0],
  ],
] as const)('reads the export of %s', async (_phone, timeZone, lines, messages, [system, unrecognized]) => {
  expect(await read([...lines], timeZone)).toEqual({ messages, system, unrecognized });
});

test.each([
  ['03/04/2026 12:05 am - Ana: x', 'dmy', '2026-04-03T00:05'],
  ['03/04/2026 12:05 am - Ana: x', 'mdy', '2026-03-04T00:05'],
  ['[13/04/26, 12:05 PM] Ana: x', 'mdy', '2026-04-13T12:05'],
  ['[04/13/26, 9:05] Ana: x', 'dmy', '2026-04-13T09:05'],
  ['[2031/05/07 9:05] Ana: x', 'dmy', '2031-05-07T09:05'],
  ['[29/02/2028, 23:59] Ana: x', 'dmy', '2028-02-29T23:59'],
  ['[2026/10/15 晚上8:55:12] Ana: x', 'dmy', '2026-10-15T20:55'],
  ['2026/10/15 中午12:05 - Ana: x', 'dmy', '2026-10-15T12:05'],
  ['2026/10/15 凌晨12:05 - Ana: x', 'dmy', '2026-10-15T00:05'],
  ['15/10/2026, 8:55 p. m. - Ana: x', 'dmy', '2026-10-15T20:55'],
  ['15-10-2026 20:55 - Ana: x', 'dmy', '2026-10-15T20:55'],
  ['[2026-10-15, 20:55:12] Ana: x', 'dmy', '2026-10-15T20:55'],
  ['[29/02/2571, 23:59] Ana: x', 'dmy', '2028-02-29T23:59'],
  // Read on 2 January 2027.
  ['1/2/27, 9:05 PM - Ana: x', 'dmy', '2027-01-02T21:05'],
  ['[03/04/27, 9:05] Ana: x', 'dmy', '2027-04-03T09:05'],
  ['[31/04/2026, 10:00] Ana: x', 'dmy', undefined],
  ['[29/02/2027, 10:00] Ana: x', 'dmy', undefined],
  ['[01/04/2026, 24:00] Ana: x', 'dmy', undefined],
  ['[01/04/2026] Ana: x', 'dmy', undefined],
  ['[01/04/2026, 10:00]  : x', 'dmy', undefined],
] as const)('%s with %s: %s', async (line, dateOrder, expected) => {
  const { messages, unrecognized } = await read([line], 'UTC', dateOrder);
  expect([messages[0]?.slice(0, 16), unrecognized]).toEqual([expected, expected ? 0 : 1]);
});

test.each([
  [['10/15/26'], 'dmy', '2026-03-04'],
  [['15.10.2026'], 'mdy', '2026-04-03'],
  [['8:55 AM, 10/15/2026'], 'dmy', '2026-03-04'],
  [['10/11/26', '2026/10/15'], 'mdy', '2026-03-04'],
  [['13/04/26', '04/14/26'], 'dmy', '2026-04-03'],
] as const)('beside %s, with %s, 03/04/26 is %s', async (dates, dateOrder, expected) => {
  const told = dates.map((date) => `\u200e[${date}, 8:55 AM] Ana: x`);
  const lines = ['03/04/26, 8:55 PM - Ana: arrives', '13/05/26 14:30', '[03/04/26 14.30.15] Ana: x', ...told];
  expect((await read(lines, 'UTC', dateOrder)).messages[0]).toMatch(expected);
});

test.each([
  ['[15/10/2026, 08:55:12]', '[HX-1000] Price: USD 3.20'],
  ['[15/10/2026, 08:55:12]', '[2026-10-14 09:00:00] ERROR: motor overheats'],
  ['15/10/2026, 08:55 -', '2026-10-14 09:00 - Arrived'],
  ['15/10/2026, 08:55 -', '2026-10-14 09:00 - Customs: released'],
  ['15/10/2026, 08:55 -', '16/10/2026 09:00 - Arrived'],
  ['15/10/2026, 08:55 -', '[8:55 AM, 10/14/2026] Ben: 3 USD'],
  ['15/10/2026, 08:55 -', '20/10/2026 14:00 - 15:00 Beijing time'],
  ['15/10/2026, 08:55 -', '20/10/2026 - Deposit: 30 %'],
  ['2026-10-15 08:55 -', '2026-10-20 14:00-15:00 Beijing time'],
])('among messages that begin with %s, "%s" begins none', async (stamp, line) => {
  const { messages, unrecognized } = await read(['', `${stamp} Ana: See`, line, 'Ok?']);
  expect(messages).toEqual([expect.stringMatching(/ Ana: See\n.*\nOk\?$/)]);
  expect(unrecognized).toBe(0);
});

test('a date that somebody plans for turns no chat round', async () => {
  for (const day of ['01/02/2027', '12/31/2026']) {
    const plan = ['03/12/2026, 9:00 - Ana: Plan?', `${day} 9:00 - Loading`, '03/12/2026, 9:05 - Li: Ok'];
    expect((await read(plan)).messages[0]).toMatch('2026-12-03T09:00');
  }
});

test('counts what belongs to an unreadable message, and puts it under nobody’s name', async () => {
  const { messages, unrecognized } = await read([
    'a text before the first message',
    '[15/10/2026, 08:55] Ana: hello',
    '[31/04/2026, 08:56] Li Wei: our lowest price',
    'is 4 USD',
    '[15/10/2026, 08:57] Ana: thanks',
    'and bye',
  ]);
  expect(messages).toEqual([
    '2026-10-15T08:55:00.000Z Ana: hello',
    '2026-10-15T08:57:00.000Z Ana: thanks\nand bye',
  ]);
  expect(unrecognized).toBe(3);
});

describe('a time that the phone’s clock', () => {
  test.each([
    ['showed twice', '01/11/2026, 01:30', 'WHATSAPP_HISTORY_DST'],
    ['never showed', '08/03/2026, 02:30', 'WHATSAPP_HISTORY_DST'],
    ['showed on the day of a change', '01/11/2026, 12:00', '2026-11-01T17:00'],
    ['showed before the change', '08/03/2026, 01:59', '2026-03-08T06:59'],
  ])('%s: %s is %s', async (_what, stamp, expected) => {
    const reading = read([`[${stamp}] Ana: x`], 'America/New_York').then(
      ({ messages }) => messages[0]?.slice(0, 16),
      ({ code }) => code,
    );
    expect(await reading).toBe(expected);
  });
});

test('refuses an unknown zone and a text above the limit, and stops when it is told to', async () => {
  const parse = (content: string, options = {}) =>
    parseWhatsAppHistoryAsync(content, 'dmy', { now, ...options });
  await expect(parse('', { timeZone: 'Mars/Base' })).rejects.toMatchObject({
    code: 'WHATSAPP_HISTORY_TIMEZONE',
  });
  const longest = `${'你'.repeat(phoneHistoryMaxBytes / 3 - 1)}abcde`;
  expect(await parse(longest)).toMatchObject({ unrecognizedLines: 1 });
  await expect(parse(`${longest}f`)).rejects.toMatchObject({ httpStatus: 413 });

  const lines = Array.from({ length: 2500 }, () => 'x').join('\n');
  const progress: [number, number][] = [];
  await parse(lines, { onProgress: (...step: [number, number]) => progress.push(step) });
  expect(progress).toEqual([1, 1001, 2001, 2500].map((processed) => [processed, 2500]));
  const client = new AbortController();
  const stopped = parse(lines, { signal: client.signal, onProgress: () => client.abort() });
  await expect(stopped).rejects.toThrow('aborted');
});

test('sums a chat up', async () => {
  const history = await parseWhatsAppHistoryAsync(
    [`[02/01/2026, 10:00] Ana: ${'a'.repeat(1200)}`, '[01/01/2026, 10:00] Li Wei: b'].join('\n'),
    'dmy',
    { now, timeZone: 'UTC' },
  );
  const { sample, ...summary } = historyPreview(history);
  expect(summary).toMatchObject({
    participants: ['Ana', 'Li Wei'],
    firstMessageAt: '2026-01-01T10:00:00.000Z',
    lastMessageAt: '2026-01-02T10:00:00.000Z',
  });
  expect(sample.map(({ body }) => body)).toEqual([`${'a'.repeat(1000)}…`, 'b']);
});
