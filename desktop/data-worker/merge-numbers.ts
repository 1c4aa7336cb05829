import { revealNumber } from '../../server/db/contacts/hidden-addresses.ts';
import type { Database, DatabaseTransaction } from '../../server/db/engine/database.ts';
import { insertNewRows, type Merge } from './merge-rows.ts';

interface HiddenAddress {
  account_id: string;
  address: string;
  phone: string;
}

/**
 * Who hides their number on one side may be known by it on the other. Each learns what the other was told, and whoever it is about
 * is the same person on both.
 */
export async function shareNumbers({ source, target, ids }: Merge): Promise<void> {
  const [theirs, ours] = [await readNumbers(source), await readNumbers(target)];
  const there = new Map([...ids.account_id].map(([inSource, inTarget]) => [inTarget, String(inSource)]));
  const moved = (rows: readonly HiddenAddress[], accounts: ReadonlyMap<unknown, string>) =>
    rows.flatMap((row) => {
      const account_id = accounts.get(row.account_id);
      return account_id ? [{ ...row, account_id }] : [];
    });
  await learnNumbers(target, moved(theirs, ids.account_id));
  await source.transaction((transaction) => learnNumbers(transaction, moved(ours, there)));
}

async function readNumbers(handle: Database | DatabaseTransaction): Promise<HiddenAddress[]> {
  const { rows } = await handle.query<HiddenAddress>('SELECT * FROM hidden_addresses');
  return rows;
}

async function learnNumbers(transaction: DatabaseTransaction, told: readonly HiddenAddress[]): Promise<void> {
  await insertNewRows(transaction, 'hidden_addresses', told);
  const { rows } = await transaction.query<HiddenAddress>(
    `SELECT * FROM hidden_addresses h
     WHERE EXISTS (SELECT 1 FROM contacts c WHERE c.account_id = h.account_id AND c.provider_contact_id = h.address)
       OR EXISTS (SELECT 1 FROM conversations c
         WHERE c.account_id = h.account_id AND c.provider_conversation_id = h.address)`,
  );
  for (const { account_id, address, phone } of rows) {
    await revealNumber(transaction, account_id, address, phone);
  }
}
