import type { Row } from '../../server/db/copy-to-mysql/canonical-values.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { OmittedRecords } from '../../shared/data-safety/data-bridge.ts';
import type { MergeResult } from '../../tools/data-safety/data-context.ts';
import { documentNumbers, raiseDocumentNumbers } from './document-numbers.ts';
import { mergeRequirements } from './histories/merge-requirements.ts';
import { mergeSales } from './histories/merge-sales.ts';
import { mergeAttachments } from './merge-attachments.ts';
import { addFollowupEvents } from './merge-events.ts';
import { type MergedIdentities, mergeIdentities } from './merge-identities.ts';
import { addReception } from './merge-reception.ts';
import { mergeRecords } from './merge-records.ts';
import {
  addRows,
  findMessages,
  isImported,
  type Merge,
  moveRow,
  noteImported,
  readPages,
} from './merge-rows.ts';
import { type OnStep, open } from './open-copy.ts';

/** Adds to one copied data root what only the other has. After a failure the target is to be thrown away. */
export async function merge(targetRoot: string, sourceRoot: string, onStep?: OnStep): Promise<MergeResult> {
  const source = await open(sourceRoot, onStep);
  try {
    const target = await open(targetRoot, onStep);
    try {
      const { ids, imported, newAccounts, omitted } = await mergeDatabases(source, target);
      await mergeRecords(sourceRoot, targetRoot, { source, ids, imported });
      await mergeAttachments(sourceRoot, targetRoot, onStep);
      return { importedConversations: imported.size, newAccounts, omitted };
    } finally {
      await target.close();
    }
  } finally {
    await source.close();
  }
}

/** Brings the conversations that only the source has, and what is new of sales and requirements; all or nothing. */
export function mergeDatabases(
  source: Database,
  target: Database,
): Promise<MergedIdentities & { omitted: OmittedRecords }> {
  return target.transaction(async (transaction) => {
    const identities = await mergeIdentities(source, transaction);
    const { ids, imported } = identities;
    const merge = { source, target: transaction, ids };
    if (imported.size > 0) await addConversationRows(merge, imported);
    await addFollowupEvents(merge);
    const omitted = { sales: await mergeSales(merge), requirements: await mergeRequirements(merge) };
    await raiseDocumentNumbers(transaction, await documentNumbers(source));
    return { ...identities, omitted };
  });
}

/**
 * What a conversation brings along, parents first, with the columns that make two rows the same: a conversation that was
 * removed for good has left most of these rows behind.
 */
const conversationTables = {
  conversation_analyses: ['id', 'account_id', 'conversation_id'],
  conversation_followups: ['id', 'conversation_id'],
  conversation_trait_feedback: ['id', 'conversation_id'],
  auto_chat_drafts: ['conversation_id', 'inbound_message_id'],
  conversation_ai_summaries: ['id', 'conversation_id'],
  conversation_ai_generations: ['id', 'conversation_id'],
  conversation_ai_state: ['owner_user_id', 'conversation_id'],
  workbench_client_tasks: ['id', 'conversation_id'],
};

/** The model works on a message anew under a new id, so here the subject makes two rows the same. */
const messageTables = {
  translations: {
    model: 'profile_id',
    identity: ['message_id', 'target_language', 'profile_id', 'prompt_version'],
  },
  ai_message_explanations: {
    model: 'provider_id',
    identity: ['owner_user_id', 'message_id', 'provider_id', 'model'],
  },
};

async function addConversationRows(merge: Merge, conversations: ReadonlySet<unknown>): Promise<void> {
  const { source, target } = merge;
  await noteImported(source, conversations);
  const ofConversations = `conversation_id ${isImported}`;
  for await (const rows of movedRows(merge, 'messages', ofConversations)) {
    await findMessages(merge, rows);
    const own = rows.map((row) => ({ ...row, id: merge.ids.message_id.get(row.id) ?? row.id }));
    await addRows(target, 'messages', own, ['id', 'account_id', 'conversation_id']);
  }
  await showNewestMessages(merge, conversations);
  for (const [table, identity] of Object.entries(conversationTables)) {
    for await (const rows of movedRows(merge, table, ofConversations)) {
      await addRows(target, table, rows, identity);
    }
  }
  await addReception(merge);
  for await (const rows of movedRows(merge, 'workbench_documents', ofConversations)) {
    for (const document of rows) await refuseTakenNumber(merge, document);
    await addRows(target, 'workbench_documents', rows, ['id', 'account_id', 'conversation_id']);
  }
  const ofMessages = `message_id IN (SELECT id FROM messages WHERE ${ofConversations})`;
  for (const [table, { model, identity }] of Object.entries(messageTables)) {
    for await (const rows of movedRows(merge, table, ofMessages)) {
      await addModels(merge, new Set(rows.map((row) => row[model])));
      await addRows(target, table, rows, identity);
    }
  }
}

async function* movedRows({ source, ids }: Merge, table: string, condition: string): AsyncGenerator<Row[]> {
  for await (const rows of readPages(source, table, condition)) yield rows.map((row) => moveRow(row, ids));
}

/** The target may have kept newer messages of a conversation than the source knew. */
async function showNewestMessages(
  { target, ids }: Merge,
  conversations: ReadonlySet<unknown>,
): Promise<void> {
  for (const id of conversations) {
    await target.query(
      `UPDATE conversations SET last_message_at = GREATEST(last_message_at,
         (SELECT MAX(occurred_at) FROM messages WHERE conversation_id = $1))
       WHERE id = $1`,
      [ids.conversation_id.get(id)],
    );
  }
}

async function refuseTakenNumber({ target }: Merge, { id, owner_user_id, number }: Row): Promise<void> {
  const { rows } = await target.query(
    'SELECT id FROM workbench_documents WHERE owner_user_id = $1 AND number = $2 AND id <> $3',
    [owner_user_id, number, id],
  );
  if (rows.length > 0) throw new Error('合并单据编号冲突，请选择覆盖或先处理冲突');
}

/** Results name the model that made them. It comes without its key, which the owner has to enter again. */
async function addModels({ source, target }: Merge, used: ReadonlySet<unknown>): Promise<void> {
  const { rows } = await source.query('SELECT * FROM ai_provider_profiles');
  const models = rows
    .filter(({ id }) => used.has(id))
    .map((model) => ({ ...model, enabled: 0, api_key_cipher: null, api_key_mask: null }));
  await addRows(target, 'ai_provider_profiles', models, ['id']);
}
