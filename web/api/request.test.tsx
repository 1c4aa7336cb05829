import { afterEach, expect, test, vi } from 'vitest';
import { apiClient } from './api-client.ts';
import { isOutcomeUnknown, RepeatableRequest } from './repeatable-request.ts';
import { request } from './request.ts';

afterEach(() => vi.restoreAllMocks());

/** Answers the page's next requests as the server would. */
function answer(...responses: (Response | Error)[]) {
  return vi.spyOn(window, 'fetch').mockImplementation(async (_address, options) => {
    const response = responses.shift();
    if (response instanceof Response) return response;
    if (response) throw response;
    // No answer at all: only a signal ends the waiting.
    return new Promise((_resolve, reject) => {
      options?.signal?.addEventListener('abort', () => reject(options.signal?.reason));
    });
  });
}

const json = (body: unknown, status = 200) => Response.json(body, { status });

test.each<{ name: string; response: Response | Error; failure: object; unknown: boolean }>([
  {
    name: 'a refusal in the server’s words',
    response: json({ error: '发送服务已暂停', code: 'SEND_PAUSED', details: { accepted: false } }, 503),
    failure: { message: '发送服务已暂停', code: 'SEND_PAUSED', status: 503, accepted: false },
    unknown: true,
  },
  {
    name: 'a refusal in words for other programs',
    response: json({ error: 'Meta account is not configured', code: 'META_NOT_CONFIGURED' }, 409),
    failure: { message: '请先填写此账号的 Meta 配置', code: 'META_NOT_CONFIGURED', status: 409 },
    unknown: false,
  },
  {
    name: 'such a refusal without a code',
    response: json({ error: 'Phone number is not registered on WhatsApp' }, 422),
    failure: { message: '这个号码没有注册 WhatsApp，请核对国家区号和号码', status: 422 },
    unknown: false,
  },
  {
    name: 'a refusal that repeats the words of a model call',
    response: json({ error: '草稿翻译失败：AI request failed (402)', code: 'DRAFT_TRANSLATION_FAILED' }, 502),
    failure: { message: '草稿翻译失败：模型额度或余额不足，请检查服务商账户' },
    unknown: true,
  },
  {
    name: 'a refusal in words that nobody knows',
    response: json({ error: 'Unexpected token', code: 'SOMETHING_ELSE' }, 409),
    failure: { message: '操作未完成（409），请重试' },
    unknown: false,
  },
  {
    name: 'a record that is gone',
    response: json({ error: 'Contact not found' }, 404),
    failure: { message: '记录不存在或已被移除', status: 404 },
    unknown: false,
  },
  {
    name: 'a refusal without words',
    response: json({}, 404),
    failure: { message: '记录不存在或已被移除', code: undefined, status: 404 },
    unknown: false,
  },
  {
    name: 'an error page',
    response: new Response('<html>', { status: 500 }),
    failure: { message: '操作未完成（500），请重试', status: 500 },
    unknown: true,
  },
  {
    name: 'a lost connection',
    response: new TypeError('Failed to fetch'),
    failure: { code: 'NETWORK_UNAVAILABLE', status: undefined },
    unknown: true,
  },
  {
    name: 'an answer that breaks off',
    response: new Response('{"id":'),
    failure: { code: 'RESPONSE_INTERRUPTED', status: undefined },
    unknown: true,
  },
])('$name', async ({ response, failure, unknown }) => {
  answer(response);
  const error = await request('/v1/accounts').catch((reason: unknown) => reason);
  expect(error).toMatchObject({ name: 'ApiError', ...failure });
  expect(isOutcomeUnknown(error)).toBe(unknown);
});

test('an empty answer is no failure', async () => {
  answer(new Response(null, { status: 204 }));
  expect(await request('/v1/conversations/1')).toBeUndefined();
});

test('the removal of an account is answered within a limit, or the user may ask again', async () => {
  const limit = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => AbortSignal.abort());
  answer(new DOMException('The operation timed out', 'TimeoutError'), json({ id: 'm' }));
  await expect(request('/v1/accounts/1/delete-local')).rejects.toMatchObject({ code: 'REQUEST_TIMEOUT' });
  expect(limit).toHaveBeenCalledWith(30_000);
  await request('/v1/conversations/1/messages', { method: 'POST' });
  expect(limit).toHaveBeenCalledTimes(1);
});

test('what the caller cancels ends with the cancellation itself', async () => {
  answer();
  const cancellation = new AbortController();
  const running = request('/v1/imports/whatsapp-text', { signal: cancellation.signal });
  cancellation.abort();
  await expect(running).rejects.toMatchObject({ name: 'AbortError' });
});

test('a file travels as it is, with its name and kind in the address', async () => {
  const fetched = answer(json({ id: 'm' }));
  const file = new File(['{}'], '报价 1&2.json');
  await apiClient.sendMedia('c', { accountId: 'a', clientMessageId: '12345678', kind: 'file', file });
  const [address, options] = fetched.mock.calls[0] ?? [];
  const query = new URL(String(address), location.origin).searchParams;
  expect(query.get('fileName')).toBe('报价 1&2.json');
  expect(options).toMatchObject({
    body: file,
    headers: { 'content-type': query.get('mimeType') },
  });
});

const preview = '{"type":"preview","preview":{"previewId":"p"}}\n';
test.each([
  { name: 'a preview', lines: `{"type":"progress","processed":1,"total":9}\n\n${preview}`, result: 'p' },
  { name: 'a preview cut off', lines: preview.trim(), result: '解析未完成，请重新选择文件' },
  { name: 'an error', lines: `{"type":"error","error":"时区无效"}\n${preview}`, result: '时区无效' },
])('a chat’s text is read while the server parses it: $name', async ({ lines, result }) => {
  const body = new ReadableStream({
    start(stream) {
      // Cut inside characters, as a network may do.
      const bytes = new TextEncoder().encode(lines);
      for (let at = 0; at < bytes.length; at += 7) stream.enqueue(bytes.slice(at, at + 7));
      stream.close();
    },
  });
  answer(new Response(body));
  const progress: number[] = [];
  const read = apiClient.previewWhatsAppHistory(
    new File(['chat'], 'chat.log'),
    'a',
    'dmy',
    new AbortController().signal,
    (processed) => progress.push(processed),
    'UTC',
  );
  expect(
    await read.then(
      ({ previewId }) => previewId,
      ({ message }: Error) => message,
    ),
  ).toBe(result);
  expect(progress).toEqual(result === 'p' ? [1] : []);
});

test('a repeated write keeps its id until its content changes or it is settled', () => {
  const write = new RepeatableRequest();
  const first = write.idFor({ amount: 1 });
  expect(write.idFor({ amount: 1 })).toBe(first);
  const second = write.idFor({ amount: 2 });
  expect(second).not.toBe(first);
  write.forget();
  expect(write.idFor({ amount: 2 })).not.toBe(second);
});
