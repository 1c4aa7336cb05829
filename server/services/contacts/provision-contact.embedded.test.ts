import { expect, test } from 'vitest';
import { startWhatsApp } from '../../../test/builders/linked-whatsapp.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { openContactChat } from './provision-contact.ts';

test('the first chat with a number that was typed begins at the address by which WhatsApp knows it', async () => {
  const whatsApp = await startWhatsApp(await testDatabase());
  const { repository, server } = whatsApp;
  const channel = whatsApp.start();
  const { whatsAppWeb } = channel;
  const { id: accountId, provider: source } = await whatsApp.link(channel);
  const needs = { repository, whatsAppWeb, channels: whatsAppWeb, publish: () => {} };
  const open = async (phone: string) => {
    const contact = await repository.upsertContact({ accountId, phone, source, origin: 'manual' });
    return openContactChat(needs, contact);
  };

  server.addPhone('551187654321', '111222333444');
  const chat = await open('+5511987654321');
  expect(chat).toMatchObject({
    providerConversationId: '551187654321@s.whatsapp.net',
    contactPhone: '+551187654321',
  });
  expect(await repository.contactOfAnyOwner(chat.contactId)).toMatchObject({
    phone: '+5511987654321',
    providerContactId: '551187654321@s.whatsapp.net',
  });
  const command = { accountId, conversationId: chat.id, clientMessageId: 'first', body: 'Hello' };
  expect(await whatsAppWeb.sendMessage(command)).toMatchObject({ status: 'accepted' });
  await expect(open('+5511900000000')).rejects.toThrow('Phone number is not registered on WhatsApp');
});
