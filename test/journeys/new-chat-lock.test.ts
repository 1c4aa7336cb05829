import { expect, onTestFinished, test } from 'vitest';
import type { Account } from '../../shared/types.ts';
import { buildContact } from '../builders/contacts.ts';
import { buildConversation } from '../builders/conversations.ts';
import { api } from '../builders/page-steps.ts';
import { openWorkbench } from '../builders/workbench.ts';
import { WhatsAppServer } from '../stand-ins/whatsapp/whatsapp-server.ts';

test('who may not write to strangers for a day is told so, and can send it when that is over', async () => {
  const { open, runtime } = await openWorkbench();
  const { repository, whatsAppWeb, database } = runtime;
  const whatsApp = new WhatsAppServer();
  await runtime.network.save('u_admin', await whatsApp.listen(), 'manual');
  onTestFinished(() => whatsApp.close());
  whatsApp.addPhone('5511900000001', '111222333444');
  const account = { name: '北美销售', provider: 'whatsapp_web', riskAccepted: true };
  const { id: accountId } = await api<Account>(await open(), 'POST', '../accounts', account);
  const { code } = await whatsAppWeb.requestPairingCode(accountId, `+${whatsApp.number}`);
  await whatsApp.device.typePairingCode(code);
  await expect.poll(async () => (await repository.accountOfAnyOwner(accountId))?.status).toBe('connected');
  const stranger = { accountId, displayName: 'Rui', phone: '+5511900000001' };
  await buildConversation(database, await buildContact(database, stranger));

  whatsApp.lockedUntil = new Date(Math.ceil(Date.now() / 1000) * 1000 + 86_400_000);
  const page = await open(`?accountId=${accountId}`);
  await page.getByRole('button', { name: 'Rui', exact: true }).click();
  const chat = page.getByRole('region', { name: 'Rui 的聊天' });
  const field = chat.getByRole('textbox', { name: '消息输入框' });
  await field.fill('Hello Rui');
  await field.press('Enter');
  await chat.getByText(/^未发出，.* 后可重试$/).waitFor();
  const note = chat.getByText(/^WhatsApp 暂时限制此账号联系新客户，.* 解除；回复来信不受影响$/);
  await note.waitFor();
  const retry = page.getByRole('button', { name: '重试发送' });
  expect(await retry.isDisabled()).toBe(true);

  whatsApp.lockedUntil = undefined;
  whatsApp.device.tellLock();
  await note.waitFor({ state: 'hidden' });
  page.on('dialog', (dialog) => dialog.accept());
  await retry.click();
  await expect.poll(() => whatsApp.received.at(-1)?.message.extendedTextMessage?.text).toBe('Hello Rui');
});
