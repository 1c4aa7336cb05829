import { QueryClientProvider } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { queryClient } from '../api/query-client.ts';
import { ApiError } from '../api/request.ts';
import { useRecordForm } from './use-record-form.ts';

interface Contact {
  phone: string;
  company: string;
}

const before: Contact = { phone: '1', company: 'A' };

/** What is stored, and each write of it. */
function startStore() {
  const store = { contact: before, writes: 0, told: 0, fault: '', isLost: false, answer: Promise.resolve() };
  async function read() {
    await store.answer;
    if (store.fault) throw new Error(store.fault);
    return store.contact;
  }
  async function save(contact: Contact) {
    store.writes++;
    store.contact = contact;
    if (store.isLost) throw new ApiError('没有回音', { code: 'NETWORK_UNAVAILABLE' });
    return contact;
  }
  return { store, read, save, onSaved: () => void store.told++ };
}

function Form(needs: Omit<ReturnType<typeof startStore>, 'store'>) {
  const { data, edit, submit, error } = useRecordForm({
    ...needs,
    stored: before,
    fieldsOf: ({ phone, company }: Contact) => ({ phone, company }),
  });
  return (
    <>
      <input
        aria-label="company"
        value={data.company}
        onChange={(event) => edit({ company: event.target.value })}
      />
      <button type="button" onClick={() => submit(data)}>
        save
      </button>
      <p>{error?.message}</p>
    </>
  );
}

test('a form writes once, over what is stored by then; what cannot be compared is not written, and stays typed', async () => {
  const { store, ...needs } = startStore();
  const page = await render(
    <QueryClientProvider client={queryClient}>
      <Form {...needs} />
    </QueryClientProvider>,
  );
  const company = page.getByLabelText('company');
  const save = page.getByRole('button');
  await company.fill('B');
  store.fault = '记录不存在';
  await save.click();
  await expect.element(page.getByText('记录不存在')).toBeVisible();
  await expect.element(company).toHaveValue('B');
  expect(store).toMatchObject({ contact: before, writes: 0 });

  store.fault = '';
  store.contact = { ...before, phone: '2' };
  const { promise, resolve } = Promise.withResolvers<void>();
  store.answer = promise;
  await save.dblClick();
  resolve();
  await expect.poll(() => store).toMatchObject({ contact: { phone: '2', company: 'B' }, writes: 1 });

  await company.fill('C');
  store.contact = { phone: '3', company: 'D' };
  await save.click();
  await expect.element(page.getByText(/^设置已在另一处修改/)).toBeVisible();
  await save.click();
  await expect.poll(() => store).toMatchObject({ contact: { phone: '3', company: 'C' }, writes: 2 });

  // What stands there though its answer was lost is no other window's.
  store.isLost = true;
  await company.fill('E');
  await save.click();
  await expect.element(page.getByText('没有回音')).toBeVisible();
  store.isLost = false;
  await company.fill('F');
  await save.click();
  await expect.poll(() => store).toMatchObject({ contact: { phone: '3', company: 'F' }, writes: 4 });

  await expect.poll(() => store.told).toBe(3);
  const closing = Promise.withResolvers<void>();
  store.answer = closing.promise;
  await save.click();
  await page.unmount();
  closing.resolve();
  await expect.poll(() => [store.writes, queryClient.isMutating()]).toEqual([5, 0]);
  expect(store.told).toBe(3);
});
