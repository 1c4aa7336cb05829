import type {
  AnalysisResult,
  ConversationAnalysis,
} from '../../../shared/intelligence/conversation-analysis.ts';
import { columnsOf, upsert } from '../engine/conditional-writes.ts';
import type { Database, DatabaseTransaction } from '../engine/database.ts';
import type { SqlValue } from '../engine/parameter-values.ts';
import { retryTransaction } from '../engine/retry-transaction.ts';
import { lockShared } from '../engine/row-locks.ts';
import { dbTime, now, parseJsonArray, type Stored } from '../records.ts';
import { refreshFollowups, type SuggestedFollowUp } from './conversation-followups.ts';

/** One analysis for each chat; a new one takes the place of the last. */
export const conversationAnalyses = { getConversationAnalysis, saveConversationAnalysis };

async function getConversationAnalysis(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<ConversationAnalysis | null> {
  const [analysis] = await select(handle, 's.conversation_id = $1 AND a.owner_user_id = $2', [
    conversationId,
    owner,
  ]);
  return analysis ?? null;
}

async function select(
  handle: DatabaseTransaction,
  condition: string,
  params: readonly SqlValue[],
): Promise<ConversationAnalysis[]> {
  const { rows } = await handle.query<Stored<ConversationAnalysis, 'keyPoints' | 'traits'>>(
    `SELECT s.id, s.conversation_id AS "conversationId", s.status, s.summary,
       s.key_points_json AS "keyPoints", s.traits_json AS traits, s.buying_intent AS "buyingIntent",
       s.risk_level AS "riskLevel", s.next_action AS "nextAction",
       s.source_message_count AS "sourceMessageCount", s.engine, s.model, s.prompt_version AS "promptVersion",
       s.generated_at AS "generatedAt", s.updated_at AS "updatedAt", s.error
     FROM conversation_analyses s
     JOIN channel_accounts a ON a.id = s.account_id
     WHERE ${condition}`,
    params,
  );
  return rows.map((row) => ({
    ...row,
    keyPoints: parseJsonArray(row.keyPoints),
    traits: parseJsonArray(row.traits),
  }));
}

interface NewAnalysis extends Omit<ConversationAnalysis, 'generatedAt' | 'updatedAt' | 'error'> {
  accountId: string;
  /** When its messages were read; now, if it isn't given. */
  generatedAt?: string;
  error?: string | null | undefined;
  followups: readonly SuggestedFollowUp[];
}

/**
 * Stores what an analysis found, and brings the chat's open suggestions in line with it: of two at the same moment the
 * later one counts, with all that it says.
 */
function saveConversationAnalysis(database: Database, analysis: NewAnalysis): Promise<AnalysisResult> {
  return retryTransaction(database, (transaction) => save(transaction, analysis));
}

async function save(handle: DatabaseTransaction, analysis: NewAnalysis): Promise<AnalysisResult> {
  const { id, conversationId, accountId } = analysis;
  // Everybody who reads the chat may bring an analysis, and each refers to both.
  await lockShared(handle, 'channel_accounts', accountId);
  await handle.query('SELECT id FROM conversations WHERE id = $1 FOR UPDATE', [conversationId]);
  const time = dbTime(now());
  const findings = {
    status: analysis.status,
    summary: analysis.summary,
    key_points_json: JSON.stringify(analysis.keyPoints),
    traits_json: JSON.stringify(analysis.traits),
    buying_intent: analysis.buyingIntent,
    risk_level: analysis.riskLevel,
    next_action: analysis.nextAction,
    source_message_count: analysis.sourceMessageCount,
    engine: analysis.engine,
    model: analysis.model,
    prompt_version: analysis.promptVersion,
    error: analysis.error,
    generated_at: analysis.generatedAt ? dbTime(analysis.generatedAt) : time,
    updated_at: time,
  };
  await upsert(
    handle,
    'conversation_analyses',
    { id, conversation_id: conversationId, account_id: accountId, ...findings },
    ['conversation_id'],
    columnsOf(findings),
  );
  const [stored] = await select(handle, 's.conversation_id = $1', [conversationId]);
  if (!stored) throw new Error('Conversation analysis was not persisted');
  return { analysis: stored, followups: await refreshFollowups(handle, stored, analysis.followups) };
}
