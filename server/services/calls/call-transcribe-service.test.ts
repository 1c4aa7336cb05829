import { spawn } from 'node:child_process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveRoutes } from '../../../test/builders/route-server.ts';
import { freePort } from '../../../test/engines/server-process.ts';
import { ManualClock } from '../../../test/stand-ins/manual-clock.ts';
import { scriptSpeech, speechBinary } from '../../../test/stand-ins/speech-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { systemClock } from '../../../tools/clock.ts';
import { callRoutes } from '../../routes/calls.ts';
import { CallTranscribeService } from './call-transcribe-service.ts';
import { cleanTranscript } from './transcript-text.ts';

const zhPrompt = expect.stringMatching(/^以下是普通话的句子。以下.*尾款。$/);
const enPrompt = expect.stringMatching(/^Business call.*balance\.$/);
const pcm = Buffer.from([1, 2, 3]);

async function buildCalls(
  script: Parameters<typeof scriptSpeech>[0],
  { clock = systemClock, binary = speechBinary, model = import.meta.filename } = {},
) {
  const speech = scriptSpeech(script);
  const port = await freePort();
  const calls = new CallTranscribeService({
    clock,
    config: {
      whisperServerBin: binary,
      whisperModelPath: model,
      whisperServerPort: port,
      whisperLanguage: 'auto',
    },
  });
  onTestFinished(() => calls.dispose());
  const say = (given: { language?: string; prompt?: string } = {}) =>
    calls.transcribe({ pcm, sampleRate: 8000, ...given });
  return { speech, port, calls, say };
}

test('the server is started once with its model, without our secrets, and gets the audio as a file', async () => {
  vi.stubEnv('SESSION_MASTER_KEY', 'x');
  const { speech, port, calls, say } = await buildCalls({
    answers: [{ text: ' Hola\n a todos ', language: 'es' }],
  });
  expect(calls.status()).toMatchObject({ available: true, running: false, reason: '' });
  await Promise.all([calls.warm(), calls.warm()]);
  expect(await say()).toEqual({ text: 'Hola a todos', language: 'es' });
  const [start, ...others] = speech.events('start');
  expect(others).toEqual([]);
  expect(start?.args).toEqual([
    ...['-m', import.meta.filename, '--host', '127.0.0.1', '--port', String(port)],
    ...['-l', 'auto', '-t', expect.stringMatching(/^\d+$/), '-nt'],
  ]);
  expect(start?.environment).not.toHaveProperty('SESSION_MASTER_KEY');
  const [request] = speech.events('request');
  expect(request).toMatchObject({ url: '/inference', type: 'audio/wav' });
  expect(request?.fields).toEqual([
    ...[
      ['file', 'chunk.wav'],
      ['response_format', 'verbose_json'],
    ],
    ...[
      ['temperature', '0'],
      ['language', 'auto'],
    ],
  ]);
  const wav = Buffer.from(request?.wav ?? '', 'base64');
  expect(wav).toHaveLength(47);
  expect([4, 24, 28, 40].map((at) => wav.readUInt32LE(at))).toEqual([39, 8000, 16_000, 3]);
  expect(wav.subarray(44)).toEqual(pcm);
  await calls.dispose();
  await speech.seen('end', 1);
});

test.each<[string, object[], object, object[], object]>([
  [
    'Chinese taken for English',
    [{ text: '喂，你好', language: 'en' }, { text: '喂，您好' }],
    {},
    [{ language: 'auto' }, { language: 'zh', prompt: zhPrompt }],
    { text: '喂，您好', language: 'zh' },
  ],
  [
    'a second pass without a word',
    [{ text: 'What is your MOQ', language: 'english' }, { text: '' }],
    {},
    [{ language: 'auto' }, { language: 'english', prompt: enPrompt }],
    { text: 'What is your MOQ', language: 'english' },
  ],
  [
    'Japanese',
    [{ text: '日本語です', language: 'ja' }],
    {},
    [{ language: 'auto' }],
    { text: '日本語です', language: 'ja' },
  ],
  [
    'no prompt wanted',
    [{ text: 'Hi', language: 'en' }],
    { prompt: '' },
    [{ language: 'auto' }],
    { language: 'en' },
  ],
  [
    'Traditional characters',
    [{ text: '確認', language: 'zh' }, { text: '确认' }],
    { language: 'zh' },
    [
      { language: 'zh', prompt: zhPrompt, response_format: 'verbose_json' },
      { language: 'zh', prompt: '以下是普通话的句子。', response_format: 'json' },
    ],
    { text: '确认', language: 'zh' },
  ],
  [
    'plain text',
    [{ plain: 'Hola \n' }],
    { language: 'es' },
    [{ language: 'es' }],
    { text: 'Hola', language: 'es' },
  ],
])('%s', async (_, answers, audio, requests, transcript) => {
  const { speech, say } = await buildCalls({ answers });
  expect(await say(audio)).toMatchObject(transcript);
  const fields = speech.events('request').map((request) => Object.fromEntries(request.fields));
  expect(fields).toMatchObject(requests);
  for (const [index, request] of requests.entries()) {
    expect('prompt' in (fields[index] ?? {})).toBe('prompt' in request || fields[index]?.language === 'zh');
  }
});

test.each([
  ['[BLANK_AUDIO]', ''],
  ['（音乐）', ''],
  ['Wait wait, wait\nwait wait wait...', ''],
  ['no no no no no', 'no no no no no'],
  ['(music) Hello', '(music) Hello'],
])('%j holds the words %j', (text, words) => {
  expect(cleanTranscript(text)).toBe(words);
});

test('pieces are written down one after another, whatever becomes of those before', async () => {
  const { speech, say } = await buildCalls({
    answers: [{ status: 500, plain: 'no memory', delayMs: 50 }, { exit: 3 }],
  });
  const pieces = await Promise.allSettled(['es', 'fr', 'pt'].map((language) => say({ language })));
  expect(pieces).toMatchObject([
    { reason: { message: 'whisper-server 500：no memory' } },
    { reason: { message: 'whisper-server 连接中断' } },
    // The server has ended over the second piece. A new one answers as the first did.
    { reason: { message: 'whisper-server 500：no memory' } },
  ]);
  const order = speech.events().map(({ event }) => event);
  expect(order.filter((event) => event !== 'open').join(' ')).toBe(
    'start request answer request end start request answer',
  );
});

test('a piece over which the server hangs is given up', async () => {
  const endLimits = holdTimeLimits();
  const { speech, say } = await buildCalls({ answers: [{ hangs: true }, { text: 'Two' }] });
  const [first, second] = [say({ language: 'es' }), say({ language: 'es' })];
  const failure = expect(first).rejects.toThrow('whisper-server 45 秒内没有回答');
  await speech.seen('request', 1);
  endLimits();
  await failure;
  expect(await second).toMatchObject({ text: 'Two' });
});

test('a server that does not start says why', async () => {
  for (const [script, given, reason] of [
    [{}, { binary: '/nowhere/server' }, '没找到 whisper-server：执行 brew install whisper-cpp'],
    [{}, { model: '/nowhere/ggml-tiny.bin' }, '没找到模型文件：/nowhere/ggml-tiny.bin'],
    [{}, { binary: import.meta.filename }, /^whisper-server 启动失败：.*EACCES/],
    [{ exit: 3 }, {}, 'whisper-server 退出（code 3）'],
    [{ exit: 3, stderr: 'loading\nno such model\n' }, {}, 'whisper-server 退出（code 3）：no such model'],
    [{ exit: 0 }, {}, 'whisper-server 没起来'],
  ] as const) {
    const { calls } = await buildCalls(script, given);
    await expect(calls.warm()).rejects.toThrow(reason);
    expect(calls.status().running).toBe(false);
  }
  const clock = new ManualClock();
  const { speech, calls } = await buildCalls({ staysClosed: true }, { clock });
  const warming = expect(calls.warm()).rejects.toThrow('whisper-server 启动超时（模型加载可能过慢）');
  await speech.seen('start', 1);
  await clock.during(warming);
  expect(calls.status().running).toBe(true);
});

test("somebody else's server is used and left alone", async () => {
  const { speech, port, calls, say } = await buildCalls({});
  const other = spawn(speechBinary, ['--port', String(port)]);
  onTestFinished(() => {
    other.kill();
  });
  await speech.seen('open', 1);
  expect(await say({ language: 'es' })).toMatchObject({ text: 'Hello' });
  expect(calls.status().running).toBe(true);
  await calls.dispose();
  expect(speech.events('start')).toHaveLength(1);
  expect(other.exitCode).toBeNull();
});

test('the browser companion is answered', async () => {
  const { calls } = await buildCalls({ answers: [{ text: 'Hola' }] });
  const { ask } = await serveRoutes(callRoutes({ calls }));
  expect(await ask('POST', '/warm')).toMatchObject({
    status: 200,
    body: { ok: true, status: { running: true } },
  });
  const audio = { pcm: Buffer.alloc(30).toString('base64'), language: 'es' };
  expect(await ask('POST', '/', audio)).toEqual({
    status: 200,
    body: { text: 'Hola', language: 'es', bytes: 30, sampleRate: 16_000 },
  });
  expect(await ask('POST', '/', { pcm: '-'.repeat(16) })).toMatchObject({ status: 200 });
  expect(await ask('POST', '/', { pcm: '!'.repeat(16) })).toEqual({
    status: 400,
    body: { message: '没有收到音频数据' },
  });
  expect(await ask('POST', '/')).toMatchObject({ status: 400, body: { code: 'INVALID_REQUEST' } });
});
