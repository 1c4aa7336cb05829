import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { Message, Translation } from '../../../shared/types.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { ModelReadinessContext } from '../../settings/ai-models/model-readiness.ts';
import { useAutoTranslation } from './use-auto-translation.ts';

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  queryClient.clear();
});

const message = {
  id: 'm',
  accountId: 'a',
  conversationId: 'c',
  direction: 'inbound',
  messageType: 'text',
  body: 'Hello',
  revokedAt: null,
  translations: [] as Translation[],
} as Message;

function Chat() {
  useAutoTranslation([message]);
  return null;
}

async function pass(seconds: number) {
  for (let second = 0; second < seconds; second++) {
    await vi.advanceTimersByTimeAsync(1000);
    // React draws between the tasks of the page, for which the false clock does not wait.
    await new Promise((resolve) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = resolve;
      port2.postMessage(undefined);
    });
  }
}

test.each([
  ['the request', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['the server’s own', async () => Response.json({ status: 'pending' })],
])(
  'a translation is asked for again when a restart cut off %s, and never after a failure',
  async (_, cutOff) => {
    vi.useFakeTimers();
    const answers = [
      cutOff,
      async () => Response.json({ error: '余额不足', code: 'TRANSLATION_FAILED' }, { status: 502 }),
    ];
    const fetched = vi.spyOn(window, 'fetch').mockImplementation(() => (answers.shift() ?? cutOff)());
    queryClient.setQueryData(queryKeys.preference, { autoTranslate: true, targetLanguage: 'zh-CN' } as never);
    queryClient.setQueryData(queryKeys.aiProviders, [{ id: 'p', model: 'm-1' }] as never);
    const readiness = { ready: true, loaded: true, providerId: 'p', translationProviderId: 'p' };
    const actions = { showBanner: false, skip() {}, open() {}, add() {} };
    await render(
      <QueryClientProvider client={queryClient}>
        <ModelReadinessContext value={{ ...readiness, ...actions }}>
          <Chat />
        </ModelReadinessContext>
      </QueryClientProvider>,
    );
    const asked = () => fetched.mock.calls.filter(([address]) => String(address).includes('/translations'));
    await pass(1);
    expect(asked()).toHaveLength(1);
    await pass(32);
    expect(asked()).toHaveLength(2);
    await pass(100);
    expect(asked()).toHaveLength(2);
  },
);
