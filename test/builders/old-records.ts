import { insertIfAbsent } from '../../server/db/engine/conditional-writes.ts';
import type { Database } from '../../server/db/engine/database.ts';
import { databaseTimestamp } from '../../server/db/engine/database-timestamp.ts';
import { migrate } from '../../server/db/migrations/migrate.ts';
import { createTables } from '../../server/db/migrations/table-changes.ts';
import { latestSchemaVersion } from '../../server/db/migrations/versions.ts';

/** Brings an empty database to an older version, by claiming for a moment that the later ones are there. */
export async function migrateTo(database: Database, version: number): Promise<void> {
  const [ledger, time] =
    database.kind === 'mysql'
      ? ['communication_schema_migrations', 'DATETIME(3)']
      : ['schema_migrations', 'TIMESTAMPTZ'];
  await createTables(
    database,
    `CREATE TABLE ${ledger} (version INTEGER PRIMARY KEY, name VARCHAR(191) NOT NULL, applied_at ${time} NOT NULL)`,
  );
  for (let later = version + 1; later <= latestSchemaVersion; later++) {
    const applied = databaseTimestamp(new Date());
    await database.query(`INSERT INTO ${ledger} VALUES ($1, 'later', $2)`, [later, applied]);
  }
  await migrate(database);
  await database.exec(`DELETE FROM ${ledger} WHERE version > ${version}`);
}

/** Accounts, contacts, chats and a quotation as version 29 keeps them, with all that later versions act on. */
export async function insertOldRecords(database: Database): Promise<void> {
  const at = (minute: number) => databaseTimestamp(`2024-05-01T08:0${minute}:00.000Z`);
  const times = { created_at: at(0), updated_at: at(0) };
  for (const [id, owner_user_id] of [
    ['account', 'owner'],
    ['ownerless', null],
  ] as const) {
    const account = {
      id,
      owner_user_id,
      name: id,
      provider: 'whatsapp_web',
      status: 'connected',
      lead_types_json: '[]',
    };
    await insertIfAbsent(database, 'channel_accounts', { ...account, ...times });
  }
  for (const [id, account_id, phone] of [
    ['anna', 'account', '+86 138-0013-8000'],
    ['anna-elsewhere', 'ownerless', '+8613800138000'],
    ['nameless', 'account', '12345'],
  ] as const) {
    // Only the PostgreSQL engines let a name grow longer than the customer's column will be.
    const display_name = '长'.repeat(database.kind === 'mysql' ? 255 : 300);
    const contact = { id, account_id, phone, provider_contact_id: id, display_name, source: 'demo' };
    await insertIfAbsent(database, 'contacts', { ...contact, ...times });
  }
  for (const [id, source_contact_id] of [
    ['added', 'anna'],
    ['of-removed-account', 'gone'],
  ] as const) {
    const entry = { id, phone: id, name: id, source: 'whatsapp_web', source_contact_id };
    await insertIfAbsent(database, 'crm_contacts', { ...entry, created_at: at(0) });
  }
  for (const [id, account_id, contact_id] of [
    ['chat', 'account', 'anna'],
    ['ownerless-chat', 'ownerless', 'anna-elsewhere'],
  ] as const) {
    await insertIfAbsent(database, 'conversations', {
      id,
      account_id,
      contact_id,
      provider_conversation_id: id,
      unread_count: 2,
      next_action: '报'.repeat(350),
      next_action_status: 'completed',
      due_at: '2024-05-03T00:00:00.000Z',
      ...times,
    });
  }
  const chat = { account_id: 'account', conversation_id: 'chat' };
  for (const [id, direction, status, minute, provider_message_id] of [
    ['in-1', 'inbound', 'delivered', 1, null],
    ['in-2', 'inbound', 'delivered', 2, null],
    ['in-3', 'inbound', 'delivered', 2, null],
    ['out-doubtful', 'outbound', 'accepted', 3, null],
    ['out-sent', 'outbound', 'accepted', 4, 'wamid.1'],
    ['in-old-export', 'inbound', 'delivered', 5, 'history:1'],
  ] as const) {
    const message = { ...chat, id, direction, status, provider_message_id, message_type: 'text', body: id };
    await insertIfAbsent(database, 'messages', {
      ...message,
      occurred_at: at(minute),
      created_at: at(minute),
    });
  }
  const findings = {
    summary: '',
    key_points_json: '[]',
    traits_json: '[]',
    next_action: '',
    generated_at: at(2),
  };
  await insertIfAbsent(database, 'conversation_analyses', {
    ...chat,
    ...findings,
    id: 'analysis',
    status: 'ready',
    buying_intent: 'low',
    risk_level: 'low',
    source_message_count: 2,
    updated_at: at(2),
  });
  // The second analysis has renewed what the first suggested. One step the user had dismissed.
  for (const [id, status, made, changed] of [
    ['withdrawn', 'dismissed', 1, 2],
    ['ignored', 'dismissed', 1, 3],
    ['open', 'pending', 2, 2],
  ] as const) {
    const followup = {
      id,
      conversation_id: 'chat',
      analysis_id: 'analysis',
      source_key: id,
      title: id,
      status,
    };
    await insertIfAbsent(database, 'conversation_followups', {
      ...followup,
      reason: '',
      priority: 'high',
      due_at: at(9),
      evidence_message_ids_json: '[]',
      created_at: at(made),
      updated_at: at(changed),
    });
  }
  await insertIfAbsent(database, 'workbench_documents', {
    ...chat,
    id: 'quote',
    owner_user_id: 'owner',
    type: 'QUOTATION',
    number: 'Q-20240501-001',
    revision: 1,
    root_id: 'quote',
    quote_id: 'quote',
    contact_id: 'anna',
    payload_json: JSON.stringify(offer),
    private_json: JSON.stringify({
      documentDeletedAt: '2024-05-02T08:00:00.000Z',
      pricingDecisions: [
        { productId: 'valve', marginPercent: 12.5, businessSnapshot: { marginTiers: { floor: 10 } } },
        null,
      ],
    }),
    status: 'sent',
    message_id: 'out-sent',
    created_at: at(3).iso,
  });
  const stored = { owner_user_id: 'owner', created_at: at(0).iso, updated_at: at(0).iso };
  await insertIfAbsent(database, 'workbench_products', { ...stored, id: 'valve', data_json: '{}' });
  const quantityPricing = { valve: { kind: 'sale' }, removed: { kind: 'sale' } };
  await insertIfAbsent(database, 'workbench_settings', {
    ...stored,
    settings_json: JSON.stringify({ appearance: 'light', quantityPricing }),
  });
}

/** As the first versions of the program stored it. */
const offer = {
  currency: 'USD',
  issueDate: '2024-05-01',
  validUntil: '2024-05-16',
  total: 1204.5,
  totalCartons: 3,
  totalCbm: 0.25,
  buyer: { name: 'Anna', address: '', contact: '' },
  freightStatement: 'Freight not included.',
  lines: [
    { productId: 'valve', model: 'V-1', name: 'Valve', unitPrice: 1.2, incoterm: 'CIF', quantity: 1000 },
    { productId: null, model: '', name: 'Tools', unitPrice: 4.5, quantity: 1 },
  ],
};
