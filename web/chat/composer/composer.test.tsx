import { QueryClientProvider } from '@tanstack/react-query';
import { type ContextType, useContext } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Account, Conversation } from '../../../shared/types.ts';
import { patience } from '../../../test/patience.ts';
import { queryClient } from '../../api/query-client.ts';
import { AiDraftProvider } from '../../panels/ai-drafts/ai-draft-provider.tsx';
import { outgoingSends } from '../../sending/outgoing-sends.ts';
import { ModelReadinessContext } from '../../settings/ai-models/model-readiness.ts';
import { type Shell, ShellContext } from '../../shell/shell-context.ts';
import { Composer } from './composer.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  queryClient.clear();
});

const noDraft = { preference: { language: 'en', bilingual: false }, status: 'idle', result: null };

/**
 * The field of a chat of its own, opened to type in it, and the texts that it posts. Each is answered only when the test
 * does that.
 */
async function openField(unsent = '', { status = 'connected', isWaiting = false } = {}) {
  const conversation = { id: crypto.randomUUID(), accountId: 'a' } as Conversation;
  outgoingSends.outbox(conversation.accountId, conversation.id).type(unsent);
  const posted: string[] = [];
  const answers: ((answer: object | Error) => void)[] = [];
  vi.spyOn(window, 'fetch').mockImplementation((address, options) => {
    if (String(address).endsWith('/ai-draft')) return Promise.resolve(Response.json(noDraft));
    if (String(address).endsWith('/operations')) {
      const waiting = isWaiting ? [{ conversationId: conversation.id }] : [];
      return Promise.resolve(Response.json({ waiting }));
    }
    if (options?.method !== 'POST') return Promise.resolve(Response.json([]));
    const { body, text } = JSON.parse(String(options.body));
    posted.push(body ?? `translate ${text}`);
    return new Promise((resolve, reject) => {
      answers.push((answer) => {
        if (answer instanceof Error) reject(answer);
        else resolve(answer instanceof Response ? answer : Response.json(answer));
      });
      options.signal?.addEventListener('abort', reject);
    });
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <WithModel>
        <ShellContext value={{} as Shell}>
          <AiDraftProvider conversation={conversation} onNewDocument={() => {}}>
            <Composer
              account={{ id: 'a', provider: 'demo', status, name: 'A' } as Account}
              conversation={conversation}
              choice={conversation}
              onNewDocument={() => {}}
              providerEnabled
            />
          </AiDraftProvider>
        </ShellContext>
      </WithModel>
    </QueryClientProvider>,
  );
  const field = page.getByLabelText('消息输入框');
  const answer = (given: object | Error = {}) => answers.shift()?.(given);
  // What is left unanswered would be sent once more, amid a later test.
  onTestFinished(() => {
    for (const end of answers) end({});
  });
  return { field, posted, answer };
}

function WithModel({ children }: { children: React.ReactNode }) {
  const readiness: ContextType<typeof ModelReadinessContext> = useContext(ModelReadinessContext);
  return (
    <ModelReadinessContext value={{ ...readiness, translationProviderId: 'p' }}>
      {children}
    </ModelReadinessContext>
  );
}

test('who types on while a text is sent loses nothing', async () => {
  const { field, posted, answer } = await openField('Hel');
  await userEvent.keyboard('lo{Enter}The price is 4.20{Enter}And');
  await expect.element(field).toHaveValue('And');
  expect(posted).toEqual(['Hello']);
  answer();
  await expect.poll(() => posted).toEqual(['Hello', 'The price is 4.20']);
  await userEvent.keyboard(' one more{Enter}');
  answer();
  await expect.poll(() => posted).toEqual(['Hello', 'The price is 4.20', 'And one more']);
  answer();
});

test.each([
  [false, '连接后请手动发送。'],
  [true, '等待发送的消息会在连接后自动发出；输入框内容请手动发送。'],
])(
  'offline, with a message in the queue: %s, the line below says what to send by hand',
  async (isWaiting, note) => {
    await openField('', { status: 'reconnecting', isWaiting });
    await expect.element(page.getByText(note)).toBeVisible();
  },
);

test('a text waits for its translation, another in its place does not, and the line below says so', async () => {
  const { field, posted } = await openField();
  await field.fill('可以');
  await page.getByRole('button', { name: '翻译草稿' }).click();
  await field.click();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('正在翻译，请稍候')).toBeVisible();
  expect(posted).toEqual(['translate 可以']);
  await field.fill('OK');
  await expect.element(page.getByText('发送：输入框原文（Enter）')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  expect(posted).toEqual(['translate 可以', 'OK']);
});

test('a text that is edited after its translation was asked for never goes out as it is by itself', async () => {
  const { field, posted, answer } = await openField();
  await field.fill('可以');
  await page.getByRole('button', { name: '翻译草稿' }).click();
  answer({ text: 'Fine' });
  await expect.element(page.getByText('Fine')).toBeVisible();
  await field.click();
  await userEvent.keyboard('{End}的{Enter}');
  await expect.element(page.getByText('请选择发送语言')).toBeVisible();
  expect(posted).toEqual(['translate 可以']);
  await page.getByRole('button', { name: '翻译成英语' }).click();
  answer({ text: 'Fine with us' });
  await page.getByRole('button', { name: '使用英语译文' }).click();
  await userEvent.keyboard('{End}!{Enter}');
  expect(posted).toEqual(['translate 可以', 'translate 可以的', 'Fine with us!']);
});

test('a translation that a restart cut off is asked for again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const { field, posted, answer } = await openField();
  await field.fill('可以');
  await page.getByRole('button', { name: '翻译草稿' }).click();
  answer(new TypeError('Failed to fetch'));
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(1000);
    expect(posted).toHaveLength(2);
  }, patience);
  answer({ text: 'Fine' });
  await expect.element(page.getByText('Fine')).toBeVisible();
});

test('a text whose translation failed goes out as it is only when the user says so', async () => {
  const { field, posted, answer } = await openField();
  await field.fill('可以');
  await page.getByRole('button', { name: '翻译草稿' }).click();
  const refusal = { error: '草稿翻译失败：timeout', code: 'DRAFT_TRANSLATION_FAILED' };
  answer(Response.json(refusal, { status: 502 }));
  await expect.element(page.getByText('草稿翻译失败：timeout')).toBeVisible();
  await field.click();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('请选择发送语言')).toBeVisible();
  expect(posted).toEqual(['translate 可以']);
  await page.getByRole('button', { name: '使用原文发送' }).click();
  await userEvent.keyboard('{Enter}');
  expect(posted).toEqual(['translate 可以', '可以']);
});
