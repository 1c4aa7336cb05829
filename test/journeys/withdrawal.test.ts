import { expect, test } from 'vitest';
import { buildContact } from '../builders/contacts.ts';
import { buildConversation } from '../builders/conversations.ts';
import { buildMessage } from '../builders/messages.ts';
import { buildSentQuotation } from '../builders/sent-quotation.ts';
import { openWorkbench } from '../builders/workbench.ts';

test('whoever takes a message back hears what may stay with the customer, and what becomes of the document', async () => {
  const { open, runtime } = await openWorkbench();
  const { repository, database } = runtime;
  const account = {
    name: '北美销售',
    provider: 'whatsapp_web',
    riskAccepted: true,
    ownerUserId: 'u_admin',
  } as const;
  const { id: accountId } = await repository.createAccount(account);
  const chat = await buildConversation(
    database,
    await buildContact(database, { accountId, displayName: 'Rui' }),
  );
  const at = new Date(Date.now() - 3 * 86_400_000).toISOString();
  await buildSentQuotation(database, 'u_admin', chat, { at });
  await buildMessage(database, chat, { direction: 'outbound', status: 'sent', body: 'USD 12' });

  const page = await open(`?accountId=${accountId}`);
  await page.getByRole('button', { name: 'Rui', exact: true }).click();
  const question = page.getByRole('dialog', { name: '撤回消息' });
  const promise = question.getByText('双方聊天中都会显示撤回提示');
  async function ask(index: number) {
    await page.getByRole('button', { name: '打开消息操作' }).nth(index).click();
    await page.getByRole('menuitem', { name: '撤回消息…' }).click();
  }
  await ask(1);
  await promise.waitFor();
  expect(await question.getByRole('listitem').count()).toBe(1);
  await question.getByRole('button', { name: '取消' }).click();
  await ask(0);
  await question.getByText('客户可能仍保留这条消息').waitFor();
  await question.getByText('单据仍为“已发送”').waitFor();
  expect(await promise.count()).toBe(0);
});
