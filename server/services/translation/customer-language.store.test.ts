import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { aiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import { customerLanguageOf } from './customer-language.ts';

const database = await testDatabase();
const customerLanguage = customerLanguageOf(database);

test('a customer is answered in what they write, not in the words that stand for their attachments', async () => {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const owner = ownerUserId ?? '';
  const chat = await buildConversation(database, await buildContact(database, { accountId }));
  // As they were stored once.
  for (const [messageType, body] of [
    ['audio', '[语音消息]'],
    ['file', '订单 2026.pdf'],
    ['text', '[按钮回复] 是'],
  ] as const) {
    await buildMessage(database, chat, { messageType, body, sourceLanguage: 'zh' });
    expect(await customerLanguage(owner, chat.id)).toBeUndefined();
  }
  await buildMessage(database, chat, { messageType: 'image', body: 'Есть в синем цвете?' });
  await buildMessage(database, chat, { messageType: 'image', body: '[图片]', sourceLanguage: 'zh' });
  await buildMessage(database, chat, { direction: 'outbound', status: 'sent', body: '有的' });
  expect(await customerLanguage(owner, chat.id)).toBe('ru');
  expect(await customerLanguage('somebody else', chat.id)).toBeUndefined();

  await aiDraftRepository(database).preference(owner, chat.id, { language: 'de', bilingual: false });
  await buildMessage(database, chat, { body: 'Спасибо' });
  expect(await customerLanguage(owner, chat.id)).toBe('de');
});
