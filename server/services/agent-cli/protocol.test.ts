import { Readable } from 'node:stream';
import { expect, test } from 'vitest';
import { CliStream, readLines } from './protocol.ts';

const says = (content: unknown) => ({ type: 'assistant', message: { content } });
const ends = (event: object) => ({ type: 'result', subtype: 'success', ...event });

test.each<[string, unknown[], object]>([
  [
    'the result counts',
    [{ type: 'system', model: 'glm-5.3' }, says('I think'), ends({ result: ' A\r\nB\rC ' })],
    { text: 'A\nB\nC', model: 'glm-5.3', failed: false, error: '' },
  ],
  [
    'without one, what was said',
    [says('A'), says([{ type: 'text', text: 'B' }, { type: 'tool_use' }, { content: 'C' }]), says(' ')],
    { text: 'A\n\nB\nC', failed: false },
  ],
  ['an empty result changes nothing', [ends({ text: 'A' }), ends({ result: '' })], { text: 'A' }],
  ['an empty success', [ends({ result: null, text: null })], { text: '', failed: false }],
  ['no event', ['a warning', '12', 'null', '{ broken'], { text: '', failed: false }],
  ['a failed success', [ends({ is_error: true, result: 'No' })], { failed: true, error: 'No' }],
  ['no reason', [{ type: 'result' }], { error: 'ZeruDeror CLI 返回失败' }],
  ['an error without words', [{ type: 'error' }], { error: 'ZeruDeror CLI 返回错误' }],
  ['an endless text', [ends({ result: 'x'.repeat(250_000) })], { text: 'x'.repeat(200_000) }],
])('what the agent prints: %s', (_, events, outcome) => {
  const stream = new CliStream();
  for (const event of events) stream.read(typeof event === 'string' ? event : JSON.stringify(event));
  expect(stream.outcome).toMatchObject(outcome);
});

test('lines end in three ways, and not within a text', async () => {
  const lines: string[] = [];
  const stream = Readable.from(['a\r', '\nb\rc\u2028', 'd', '\n\ne']);
  readLines(stream, (line) => lines.push(line));
  await expect.poll(() => lines).toEqual(['a', 'b', 'c\u2028d', 'e']);
});
