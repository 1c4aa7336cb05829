/*
 * Runs the note editor in a browser against a faked fetch that keeps the notes of two contacts in
 * memory. The save for the first contact is held back while a note is typed for the second, so
 * that both must arrive. After that a refused question has to keep the draft and the chosen
 * contact.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { queryClient } from '../../../api/query-client.ts';
import { CustomerNoteEditor } from './customer-note-editor.tsx';

test('the note of a second account is saved also when that of the first was still on its way', async () => {
  const aliases: Record<string, string> = { first: '', second: '' };
  // Holds the first contact's PATCH until the test resolves it; requests for the second are
  // answered at once.
  const answer = Promise.withResolvers<void>();
  vi.spyOn(window, 'fetch').mockImplementation(async (url, options) => {
    const id = /contacts\/(\w+)/.exec(String(url))?.[1] ?? '';
    if (options?.method === 'PATCH') {
      if (id === 'first') await answer.promise;
      // Stored only after the wait, so the alias of the first stays '' for as long as its save is
      // on its way.
      aliases[id] = JSON.parse(String(options.body)).alias;
    }
    return Response.json({ id, alias: aliases[id] });
  });
  onTestFinished(() => {
    vi.restoreAllMocks();
    queryClient.clear();
  });
  // The id doubles as account name, which gives the option labels used below, such as 'second ·
  // Ana'.
  const contacts = ['first', 'second'].map((id) => ({ id, accountName: id, name: 'Ana', alias: '' }));
  function Editor() {
    const [chosen, choose] = useState('first');
    const known = contacts as CustomerProfile['contacts'];
    const contact = known.find(({ id }) => id === chosen);
    return contact && <CustomerNoteEditor contacts={known} contact={contact} onContact={choose} />;
  }
  await render(
    <QueryClientProvider client={queryClient}>
      <Editor />
    </QueryClientProvider>,
  );
  await page.getByText('修改备注').click();
  await page.getByLabelText('客户备注').fill('安娜');
  await page.getByRole('button', { name: '保存备注' }).click();
  await page.getByLabelText('备注所属账号').selectOptions('second · Ana');
  await page.getByLabelText('客户备注').fill('安娜（批发）');
  // Released only now, when the form of the first contact has already given way to that of the
  // second.
  answer.resolve();
  await expect.poll(() => aliases.first).toBe('安娜');
  await page.getByRole('button', { name: '保存备注' }).click();
  await expect.element(page.getByText('备注已保存')).toBeVisible();
  await expect.poll(() => aliases).toEqual({ first: '安娜', second: '安娜（批发）' });

  // One that isn't saved goes only after a question.
  const ask = vi.spyOn(window, 'confirm').mockReturnValue(false);
  await page.getByLabelText('客户备注').fill('安娜（零售）');
  await page.getByLabelText('备注所属账号').selectOptions('first · Ana');
  await expect.element(page.getByLabelText('客户备注')).toHaveValue('安娜（零售）');
  expect(ask).toHaveBeenCalledOnce();
});
