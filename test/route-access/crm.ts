import { randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ database, account, contact, conversation }: AccessWorld): Promise<AccessRow[]> {
  const { rows: linked } = await database.query<{ customer_id: string }>(
    'SELECT customer_id FROM contacts WHERE id = $1',
    [contact.id],
  );
  const requirements = `/crm/customers/${linked[0]?.customer_id}/requirements`;
  const place = { accountId: account.id, conversationId: conversation.id };
  const typed = {
    requestId: randomUUID(),
    expectedVersion: 0,
    action: 'manual',
    field: 'quantity',
    value: '5',
  };
  return [
    ['GET', requirements, undefined, 200, 404],
    ['GET', `${requirements}/messages?${new URLSearchParams(place)}`, undefined, 200, 404],
    ['POST', requirements, { ...place, ...typed }, 200, 404],
  ];
}
