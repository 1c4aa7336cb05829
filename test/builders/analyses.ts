import type { Database } from '../../server/db/engine/database.ts';
import { conversationAnalyses } from '../../server/db/intelligence/conversation-analyses.ts';
import type { SuggestedFollowUp } from '../../server/db/intelligence/conversation-followups.ts';
import type { Conversation } from '../../shared/types.ts';

/** An analysis that suggests one step for each of the keys, the first with the highest priority. */
export function buildAnalysis(
  database: Database,
  { id, accountId }: Conversation,
  sourceKeys: string,
  given: Partial<SuggestedFollowUp> = {},
) {
  return conversationAnalyses.saveConversationAnalysis(database, {
    id: `analysis of ${id}`,
    conversationId: id,
    accountId,
    status: 'ready',
    summary: '',
    keyPoints: [sourceKeys],
    traits: [],
    buyingIntent: 'high',
    riskLevel: 'low',
    nextAction: 'Send a quotation',
    sourceMessageCount: 1,
    engine: 'rules',
    model: null,
    promptVersion: 'rules-v2',
    followups: sourceKeys
      .split(' ')
      .filter(Boolean)
      .map((sourceKey) => ({
        sourceKey,
        title: 'Send a quotation',
        reason: '',
        priority: sourceKey === 'delivery' || sourceKey === 'complaint' ? 'high' : 'medium',
        dueAt: '2024-05-02T08:00:00.000Z',
        evidenceMessageIds: ['m1'],
        ...given,
      })),
  });
}
