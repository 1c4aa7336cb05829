import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildSentQuotation } from '../../../test/builders/sent-quotation.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { Repository } from '../repository.ts';
import { contextRows } from './context-rows.ts';

const database = await testDatabase();

test('a reply quotes what the customer has, and no quotation that was replaced or withdrawn', async () => {
  const { id: accountId, ownerUserId } = await buildAccount(database);
  const chat = await buildConversation(database, await buildContact(database, { accountId }));
  const quoted = async () => {
    const place = { accountId, conversationId: chat.id, contactId: chat.contactId };
    const quotations = await contextRows.sentQuotations(database, ownerUserId, place);
    return quotations.map(({ currency }) => currency);
  };
  const send = (currency: string, rootId?: string) =>
    buildSentQuotation(database, ownerUserId, chat, {
      payload: { currency },
      ...(rootId && { rootId, revision: 2 }),
    });
  await send('USD', await send('CNY'));
  const withdrawn = await send('EUR');
  expect((await quoted()).sort()).toEqual(['EUR', 'USD']);
  const { rows } = await database.query<{ message_id: string }>(
    'SELECT message_id FROM workbench_documents WHERE id = $1',
    [withdrawn],
  );
  await new Repository(database).markMessageRevoked(rows[0]?.message_id ?? '');
  expect(await quoted()).toEqual(['USD']);
});
