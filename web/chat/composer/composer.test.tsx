import { QueryClientProvider } from '@tanstack/react-query';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Account, Conversation } from '../../../shared/types.ts';
import { queryClient } from '../../api/query-client.ts';
import { Composer } from './composer.tsx';

afterEach(() => vi.restoreAllMocks());

test('who types on while a text is sent loses nothing', async () => {
  const posted: string[] = [];
  let answer = () => {};
  vi.spyOn(window, 'fetch').mockImplementation((_address, options) => {
    if (options?.method !== 'POST') return Promise.resolve(Response.json({}));
    posted.push(JSON.parse(String(options.body)).body);
    return new Promise((resolve) => {
      answer = () => resolve(Response.json({}));
    });
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <Composer
        account={{ id: 'a', provider: 'demo', status: 'connected', name: 'A' } as Account}
        conversation={{ id: 'c', accountId: 'a' } as Conversation}
        choice={undefined}
        customerLanguage={undefined}
        providerEnabled
        onSent={() => {}}
      />
    </QueryClientProvider>,
  );
  const field = page.getByLabelText('消息输入框');
  await field.click();
  await userEvent.keyboard('Hello{Enter}The price is 4.20{Enter}And');
  await expect.element(field).toHaveValue('And');
  expect(posted).toEqual(['Hello']);
  answer();
  await expect.poll(() => posted).toEqual(['Hello', 'The price is 4.20']);
  await userEvent.keyboard(' one more{Enter}');
  answer();
  await expect.poll(() => posted).toEqual(['Hello', 'The price is 4.20', 'And one more']);
});
