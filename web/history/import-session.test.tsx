import { afterEach, expect, test, vi } from 'vitest';
import { ChatExportImportSession } from './import-session.ts';

afterEach(() => {
  vi.restoreAllMocks();
});

/** A session, and the answers that its requests wait for. */
function start() {
  const waiting = new Map<string, (response: Response) => void>();
  vi.spyOn(window, 'fetch').mockImplementation((address, options) => {
    const { promise, resolve, reject } = Promise.withResolvers<Response>();
    options?.signal?.addEventListener('abort', () => reject(options.signal?.reason));
    waiting.set(String(address).replace(/^.*whatsapp-text|\?.*$/g, ''), resolve);
    return promise;
  });
  const session = new ChatExportImportSession('account');
  async function answer(path: string, body: object, status = 200) {
    await expect.poll(() => waiting.has(path)).toBe(true);
    waiting.get(path)?.(Response.json(body, { status }));
    waiting.delete(path);
  }
  const becomes = (state: object) => expect.poll(session.snapshot).toMatchObject(state);
  return { session, waiting, answer, becomes };
}

const file = (name: string, size = 1) => Object.defineProperty(new File([], name), 'size', { value: size });

test.each([
  ['chat.pdf', 1, '仅支持 WhatsApp 导出 TXT / ZIP'],
  ['chat.zip', 52_428_801, '文件超过 50 MB，请拆分后导入'],
  ['CHAT.ZIP', 52_428_800, ''],
])('%s of %i bytes: "%s"', (name, size, error) => {
  const { session, waiting } = start();
  session.parse(file(name, size));
  expect(session.snapshot().error).toBe(error);
  expect(waiting.size).toBe(error ? 0 : 1);
});

test('a decision that the user stopped waiting for counts for its own file only', async () => {
  const { session, answer, becomes } = start();
  session.parse(file('a.txt'));
  await answer('/file', { previewId: 'a' });
  await becomes({ busy: '' });
  session.identify('Li Wei');
  await session.cancel();
  const decided = { previewId: 'a', selfName: 'Li Wei' };
  await answer('/identity', decided);
  await becomes({ preview: decided });

  session.map(null);
  await session.cancel();
  session.parse(file('b.txt'));
  await answer('/file', { previewId: 'b' });
  await becomes({ preview: { previewId: 'b' } });
  session.identify(null);
  await answer('/mapping', decided);
  await answer('/identity', { previewId: 'b', selfName: null });
  await becomes({ busy: '', preview: { previewId: 'b', selfName: null } });
});

test('an import that the server does not stop goes on, and tells its result', async () => {
  const { session, answer, becomes } = start();
  session.parse(file('a.txt'));
  await answer('/file', { previewId: 'a' });
  await becomes({ busy: '' });
  session.confirm();
  session.cancel();
  await answer('/cancel', { error: '预览不存在' }, 404);
  await becomes({ busy: 'importing', error: '预览不存在' });

  const cancelling = session.cancel();
  await answer('', { status: 'completed' });
  await becomes({ busy: '', result: { status: 'completed' } });
  await answer('/cancel', { cancelled: true });
  await cancelling;
  expect(session.snapshot().error).not.toContain('已停止');
});
