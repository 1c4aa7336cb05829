import { stableId } from '../../server/db/crm/stable-id.ts';
import type { DatabaseTransaction } from '../../server/db/engine/database.ts';
import { communicationTables } from '../../server/db/schema/table-catalogue.ts';

/** An id of the copied chat, for one of the chat that it was copied from. */
const ownId = (column: string) => `overlay(${column} placing copy.mark from 1 for 8)`;
const ownAddress = `substr(copy.phone, 2) || '@s.whatsapp.net'`;

/** Which rows belong to a chat, and what is another in each copy. All other columns are as the program wrote them. */
const tables: Record<string, { chat: string; columns: Record<string, string> }> = {
  customers: {
    chat: 'SELECT conversation_id FROM followup_events WHERE customer_id = source.id LIMIT 1',
    columns: { id: 'copy.customer', phone_e164: 'copy.phone', name: 'copy.name' },
  },
  contacts: {
    chat: 'SELECT id FROM conversations WHERE contact_id = source.id',
    columns: {
      id: ownId('source.id'),
      provider_contact_id: ownAddress,
      phone: 'copy.phone',
      display_name: 'copy.name',
      customer_id: 'copy.customer',
    },
  },
  crm_contacts: {
    chat: 'SELECT id FROM conversations WHERE contact_id = source.source_contact_id',
    columns: {
      id: ownId('source.id'),
      phone: 'copy.phone',
      name: 'copy.name',
      source_contact_id: ownId('source.source_contact_id'),
    },
  },
  conversations: {
    chat: 'source.id',
    columns: {
      id: ownId('source.id'),
      contact_id: ownId('source.contact_id'),
      provider_conversation_id: ownAddress,
    },
  },
  conversation_analyses: {
    chat: 'source.conversation_id',
    columns: { id: ownId('source.id'), conversation_id: ownId('source.conversation_id') },
  },
  conversation_followups: {
    chat: 'source.conversation_id',
    columns: {
      id: ownId('source.id'),
      conversation_id: ownId('source.conversation_id'),
      analysis_id: ownId('source.analysis_id'),
      evidence_message_ids_json: `regexp_replace(source.evidence_message_ids_json, '"[0-9a-f]{8}-', '"' || copy.mark || '-', 'g')`,
    },
  },
  messages: {
    chat: 'source.conversation_id',
    columns: {
      id: ownId('source.id'),
      conversation_id: ownId('source.conversation_id'),
      provider_message_id: `source.provider_message_id || copy.mark`,
      client_message_id: ownId('source.client_message_id'),
    },
  },
  translations: {
    chat: 'SELECT conversation_id FROM messages WHERE id = source.message_id',
    columns: {
      id: ownId('source.id'),
      message_id: ownId('source.message_id'),
      attempt_id: ownId('source.attempt_id'),
    },
  },
  reception_conversations: {
    chat: 'source.id',
    columns: {
      id: ownId('source.id'),
      data_json: `replace(source.data_json, source.id, ${ownId('source.id')})`,
    },
  },
  followup_events: {
    chat: 'source.conversation_id',
    columns: {
      id: ownId('source.id'),
      customer_id: 'copy.customer',
      conversation_id: ownId('source.conversation_id'),
      source_key: `split_part(source.source_key, ':', 1) || ':' || ${ownId(`split_part(source.source_key, ':', 2)`)}`,
    },
  },
};

/** Copies these chats in turn, until there are `count` more. The newest is a day old, the oldest `days`. */
export async function copyChats(
  database: DatabaseTransaction,
  chats: readonly string[],
  { count, days }: { count: number; days: number },
): Promise<void> {
  await database.exec(`CREATE TEMPORARY TABLE copies
    (chat TEXT, mark TEXT, phone TEXT, name TEXT, customer TEXT, age INTERVAL)`);
  const copies = Array.from({ length: count }, (_, index) => {
    const phone = `+49301${String(index).padStart(7, '0')}`;
    return {
      chat: chats[index % chats.length],
      mark: (index + 1).toString(16).padStart(8, '0'),
      phone,
      name: `${names[index % names.length]} ${index + 1}`,
      customer: stableId(phone),
      age: `${Math.round(24 + (index / count) * (days - 1) * 24)} hours`,
    };
  });
  await database.query('INSERT INTO copies SELECT * FROM json_populate_recordset(NULL::copies, $1::json)', [
    JSON.stringify(copies),
  ]);
  for (const { name, columns, temporalColumns } of communicationTables) {
    const table = tables[name];
    if (!table) continue;
    const values = columns.map((column) => {
      const time = temporalColumns.includes(column) && `source.${column} - copy.age`;
      return table.columns[column] ?? (time || `source.${column}`);
    });
    await database.exec(
      `INSERT INTO ${name} (${columns.join(', ')})
       SELECT ${values.join(', ')} FROM ${name} source JOIN copies copy ON copy.chat = (${table.chat})`,
    );
  }
  await database.exec('DROP TABLE copies');
}

const names = [
  'Anna Weber',
  'Lima Import',
  'Jonas Keller',
  'Praha Trade',
  'Marta Silva',
  'Nordic Home',
  'Omar Haddad',
];
