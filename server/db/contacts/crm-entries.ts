import { phoneForms } from '../../../shared/contacts/chat-address.ts';
import { updateRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { parameterList } from '../engine/parameter-values.ts';

// In an owner's CRM list, a number is one entry, however it is written there and wherever else.

export interface CrmEntry {
  id: string;
  phone: string;
}

const MOST_NAMED = 1000;

/** Those of these numbers, each under the first of its forms that has one. */
export async function findCrmEntries(
  handle: DatabaseTransaction,
  owner: string,
  phones: readonly string[],
): Promise<Map<string, CrmEntry>> {
  const forms = [...new Set(phones.flatMap(phoneForms))];
  if (forms.length === 0) return new Map();
  // No engine takes more than 65,535 values, and the whole list is read sooner than so many are looked for.
  const named = forms.length <= MOST_NAMED ? forms : [];
  const condition = named.length > 0 ? `AND phone IN (${parameterList(named, 2)})` : '';
  const { rows } = await handle.query<CrmEntry>(
    `SELECT id, phone FROM crm_contacts WHERE owner_user_id = $1 ${condition}`,
    [owner, ...named],
  );
  const byPhone = new Map(rows.map((entry) => [entry.phone, entry]));
  const found = new Map<string, CrmEntry>();
  for (const phone of phones) {
    const entry = phoneForms(phone)
      .map((form) => byPhone.get(form))
      .find(Boolean);
    if (entry) found.set(phone, entry);
  }
  return found;
}

/** Follows a contact whose number was corrected, unless another of the owner's contacts still has the old one. */
export async function moveCrmEntry(
  transaction: DatabaseTransaction,
  owner: string,
  from: string,
  to: string,
): Promise<void> {
  const entries = await findCrmEntries(transaction, owner, [from, to]);
  const [old, present] = [entries.get(from), entries.get(to)];
  if (!old || old === present) return;
  const forms = phoneForms(from);
  const { rows } = await transaction.query(
    `SELECT contacts.id FROM contacts JOIN channel_accounts account ON account.id = contacts.account_id
     WHERE account.owner_user_id = $1 AND contacts.phone IN (${parameterList(forms, 2)}) LIMIT 1`,
    [owner, ...forms],
  );
  if (rows.length > 0) return;
  // They were added on another account when its number was corrected there: two entries are one person now.
  if (present) await transaction.query('DELETE FROM crm_contacts WHERE id = $1', [old.id]);
  else await updateRow(transaction, 'crm_contacts', old.id, { phone: to });
}
