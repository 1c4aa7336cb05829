import { z } from 'zod';
import { cutText } from '../../../shared/text.ts';
import type { AiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import type { DraftMessage } from '../../db/ai-drafts/draft-messages.ts';
import type { SummaryBlock } from '../../db/ai-drafts/draft-summaries.ts';
import { safeText } from '../ai-models/text-safety.ts';
import { earlierSummaries, messageItem, type Redact } from './draft-context.ts';
import type { DraftQuestion } from './draft-model.ts';
import { SUMMARY_SYSTEM_PROMPT } from './prompts.ts';

const text = z.string().trim().min(1).max(2000);
const summarySchema = z.strictObject({ lines: z.tuple([text, text, text]) });

/**
 * Brings all messages before `oldest` down to at most two short blocks, batch by batch. What is saved stays, also if the
 * generation ends before its draft.
 */
export async function rollSummaries(
  {
    drafts,
    ask,
    redact,
    signal,
  }: {
    drafts: AiDraftRepository;
    ask: (question: DraftQuestion) => Promise<unknown>;
    redact: Redact;
    signal: AbortSignal;
  },
  owner: string,
  conversationId: string,
  oldest: DraftMessage,
): Promise<SummaryBlock[]> {
  for (;;) {
    const blocks = await drafts.summaries(owner, conversationId);
    const messages = await drafts.older(owner, conversationId, oldest, blocks.at(-1));
    if (messages.length === 0) return blocks;
    const merged = blocks.length >= 2 ? blocks : [];
    const answer = await ask({
      system: SUMMARY_SYSTEM_PROMPT,
      facts: {
        earlierSummaries: earlierSummaries(merged, redact),
        messages: messages.map((message) => messageItem(message, redact)),
      },
      budgetTokens: 200,
    });
    const lines = summarySchema
      .parse(answer)
      .lines.map((line) => cutText(safeText(line, redact).replace(/\s+/g, ' '), 40));
    signal.throwIfAborted();
    await drafts.saveSummary(owner, conversationId, {
      messages,
      summary: cutText(lines.join('\n'), 120),
      merged,
    });
  }
}
