import { QueryClientProvider } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { Contact, Conversation } from '../../shared/types.ts';
import { queryClient } from '../api/query-client.ts';
import { type Shell, ShellContext } from '../shell/shell-context.ts';
import { ContactDirectory } from './contact-directory.tsx';
import { contactLetter } from './contact-letter.ts';
import { ContactsPage } from './contacts-page.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  queryClient.clear();
});

function contact(id: string, given: Partial<Contact>): Contact {
  const texts = { displayName: '', alias: '', phone: '+4917139200142', company: '', createdAt: '' };
  return { ...texts, id, accountId: 'a', providerContactId: id, origin: 'manual', ...given } as Contact;
}

/** Shows it before a server that holds these contacts and refuses the first change of one. */
async function show(content: ReactNode, given: Contact[]) {
  let contacts = given;
  const aliases: string[] = [];
  vi.spyOn(window, 'fetch').mockImplementation(async (address, options) => {
    const path = String(address);
    if (path.endsWith('/alias')) {
      const { alias } = JSON.parse(String(options?.body));
      if (aliases.push(alias) === 1) return Response.json({ error: '请稍后重试' }, { status: 503 });
      contacts = contacts.map((one) => (path.includes(`/${one.id}/`) ? { ...one, alias } : one));
    }
    if (path.endsWith('/accounts'))
      return Response.json([{ id: 'a', name: '北美销售', provider: 'demo', status: 'connected' }]);
    const named = contacts.find(({ id }) => path.includes(`/contacts/${id}`));
    return Response.json(path.includes('/contacts') ? (named ?? contacts) : {});
  });
  await render(
    <QueryClientProvider client={queryClient}>
      <ShellContext value={{ selectedAccountId: 'a' } as Partial<Shell> as Shell}>
        <div style={{ height: '100vh', overflow: 'auto' }}>{content}</div>
      </ShellContext>
    </QueryClientProvider>,
  );
  return aliases;
}

test.each([
  ['张伟', 'Z'],
  ['李娜', 'L'],
  ['阿丽', 'A'],
  ['Émile', 'E'],
  ['+27 82', '#'],
  ['Фёдор', '#'],
  [' ', '#'],
])('"%s" stands under %s', (name, letter) => {
  expect(contactLetter(name)).toBe(letter);
});

test('the directory stands by letter, and a name in it is changed in its place', async () => {
  const chat = (unreadCount: number) => ({ contactId: 'zhang', unreadCount }) as Conversation;
  const aliases = await show(
    <ContactDirectory accountId="a" conversations={[chat(2), chat(1)]} selectedContactId={undefined} />,
    [
      contact('zhang', { displayName: '张伟' }),
      contact('unknown', {}),
      contact('ana', { displayName: 'Ana' }),
    ],
  );
  await page.getByLabelText('通讯录排序').selectOptions('alias');
  const headings = () =>
    page
      .getByRole('heading')
      .elements()
      .map(({ textContent }) => textContent);
  expect(headings()).toEqual(['A', 'Z', '#']);
  await expect.element(page.getByLabelText('3 条未读')).toBeVisible();

  await page.getByText('张伟').dblClick();
  await userEvent.keyboard('广交会{Enter}');
  await expect.element(page.getByRole('alert')).toHaveTextContent('请稍后重试');
  const field = page.getByLabelText('修改 张伟 的备注');
  await expect.element(field).toHaveFocus();
  await expect.element(field).toHaveValue('广交会');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: '广交会' })).toBeVisible();
  expect(headings()).toEqual(['A', 'G', '#']);
  expect(aliases).toEqual(['广交会', '广交会']);
});

test('what is missing of customers is listed across all accounts', async () => {
  await show(<ContactsPage healthCustomers />, [
    contact('whole', { displayName: 'Ana', company: 'Nordkante' }),
    contact('half', { displayName: 'Ben', alias: 'Zoe', phone: '', company: 'Nordkante', accountId: 'b' }),
    contact('bare', { displayName: 'Cem', phone: '' }),
  ]);
  const rows = page.getByRole('list', { name: '联系人名单' }).getByRole('listitem');
  await expect.element(rows.nth(0).getByText(/— · 电话 /)).toBeVisible();
  await expect.element(rows.nth(1).getByText(/北美销售 · 电话 \/ 公司名/)).toBeVisible();
  await expect.element(page.getByText('2 位联系人 · 全部账号')).toBeVisible();

  await page.getByRole('button', { name: '管理 Ben' }).click();
  await expect.element(page.getByRole('menuitem', { name: '查看客户档案' })).not.toBeInTheDocument();
  await page.getByRole('menuitem', { name: '加为客户' }).click();
  await expect.element(page.getByText('已加为客户')).toBeVisible();
});
