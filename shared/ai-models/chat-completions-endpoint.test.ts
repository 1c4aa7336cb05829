import { expect, test } from 'vitest';
import { chatCompletionsEndpoint } from './chat-completions-endpoint.ts';

test.each([
  [' https://models.example ', 'https://models.example/v1/chat/completions'],
  ['https://models.example/api/v3/', 'https://models.example/api/v3/chat/completions'],
  ['http://127.0.0.1:8080/v1/chat/completions/', 'http://127.0.0.1:8080/v1/chat/completions'],
])('%s leads to %s', (baseUrl, endpoint) => {
  expect(chatCompletionsEndpoint(baseUrl)).toBe(endpoint);
  expect(chatCompletionsEndpoint(endpoint)).toBe(endpoint);
});

test.each([
  'models.example',
  'ftp://models.example',
  'https://user:secret@models.example',
  'https://models.example/v1?key=1',
  'https://models.example/v1#part',
])('%s is refused', (baseUrl) => {
  expect(() => chatCompletionsEndpoint(baseUrl)).toThrow(
    expect.objectContaining({ code: 'AI_ENDPOINT_INVALID', httpStatus: 409 }),
  );
});

test('a path of very many slashes is read without delay', () => {
  const before = process.threadCpuUsage();
  chatCompletionsEndpoint(`https://models.example/${'/'.repeat(100_000)}v1`);
  expect(process.threadCpuUsage(before).user).toBeLessThan(1_000_000);
});
