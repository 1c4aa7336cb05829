import type { MessageText } from '../../db/messages/message-texts.ts';
import { HIDDEN_CONTACT } from '../ai-models/red-lines.ts';
import { withTexts } from '../ai-models/text-safety.ts';
import type { CrmClient } from '../crm/crm-client.ts';
import { buildCrmContext, type CrmContext } from '../crm/crm-context.ts';
import { crmContextPayload, crmContextSystemLines } from '../crm/crm-context-prompt.ts';
import { labelledAnswer, mergedGuardrails } from './guardrails.ts';
import {
  type AutoChatCandidate,
  type LiveMessage,
  libraryEvidence,
  type ReplyEvidence,
  type ReplyTask,
} from './reply-task.ts';

const MAX_CONTEXT_MESSAGES = 12;
const STYLE_EXAMPLES = 12;

export interface ReplyRequestNeeds {
  texts: {
    newestMessageTexts: (owner: string, conversationId: string, limit: number) => Promise<MessageText[]>;
  };
  /** The team's CRM, if there is one. */
  crm: CrmClient | undefined;
}

/** What another kind of question to the model puts in place of the usual lines. */
export interface PromptOverrides {
  intro: string[];
  schemaLine: string;
}

const usualIntro = [
  'You are the WhatsApp reply assistant of a B2B export sales team.',
  "Write the next reply to the customer in the sales team's own trained style, and return one valid JSON object only.",
];
const usualSchema = [
  'Follow this schema exactly: {"reply":string,"replyZh":string,"confidence":0_to_1,"reason":string,"language":string}.',
  "reply is the text sent to the customer in the reply language; replyZh is the same message in Simplified Chinese for the salesperson's review: same meaning, facts and promises, nothing added. When the reply language is Chinese, replyZh equals reply.",
  'confidence must reflect how sure you are that the reply is correct and safe to send unattended.',
];

/** Everything that a model reads before it answers a customer. */
export async function buildReplyRequest(
  needs: ReplyRequestNeeds,
  task: ReplyTask,
  overrides?: PromptOverrides,
): Promise<{ system: string; user: string; evidence: ReplyEvidence }> {
  const { owner, candidate, settings, profile, library, redLines } = task;
  const withoutContacts = <Value>(value: Value) => withTexts(value, redLines.hideContacts);
  const found = await buildCrmContext(needs.crm, owner, {
    phone: candidate.contactPhone,
    displayName: candidate.contactName,
    query: candidate.inboundBody,
  });
  const crm = { ...found, activities: withoutContacts(found.activities) };
  const list = (title: string, items: readonly string[]) =>
    items.length > 0 ? [title, ...items.map((item) => `- ${item}`)] : [];
  const system = [
    ...(overrides?.intro ?? usualIntro),
    settings.language === 'auto'
      ? "Reply language rule: match the customer's latest message language."
      : `Reply language rule: always reply in ${settings.language}.`,
    settings.tone && `Preferred tone: ${settings.tone}.`,
    ...(overrides ? [overrides.schemaLine] : usualSchema),
    ...crmContextSystemLines(crm),
    ...list('Writing guidelines:', profile?.guidelines ?? []),
    ...list('Hard rules (never break them):', mergedGuardrails(task)),
    ...list('Never write any of these phrases in your reply:', [
      HIDDEN_CONTACT,
      ...(library?.forbiddenPhrases ?? []),
    ]),
    ...list('Never say or promise any of this:', redLines.prohibited),
  ];
  const user = {
    ...withoutContacts({
      customer: { name: candidate.profileName ?? '', phone: candidate.contactPhone || null },
      latestCustomerMessage: candidate.inboundBody,
      recentConversation: await conversationOf(needs, task),
    }),
    crmContext: crmContextPayload(crm),
    styleSamples: [
      ...(library?.hits ?? []).map(({ entry, similarity }) => ({
        customer: withoutContacts(entry.question),
        agent: entry.answer,
        matchedFrom: 'training-library',
        similarity: Math.round(similarity * 100) / 100,
      })),
      ...(profile?.examples ?? [])
        .slice(0, STYLE_EXAMPLES)
        .map(({ inbound, reply }) => ({ customer: withoutContacts(inbound), agent: reply })),
    ],
    approvedWording: (library?.snippets ?? []).map(labelledAnswer),
  };
  return {
    system: system.filter(Boolean).join('\n'),
    user: JSON.stringify(user),
    evidence: modelEvidence(task, crm),
  };
}

export async function recentMessages(
  { texts }: Pick<ReplyRequestNeeds, 'texts'>,
  owner: string,
  { transcript, conversationId }: AutoChatCandidate,
): Promise<(MessageText | LiveMessage)[]> {
  if (transcript?.length) return transcript;
  return texts.newestMessageTexts(owner, conversationId, MAX_CONTEXT_MESSAGES);
}

async function conversationOf(needs: ReplyRequestNeeds, { owner, candidate }: ReplyTask) {
  const messages = await recentMessages(needs, owner, candidate);
  return messages.map(({ direction, occurredAt, body }) => ({
    role: direction === 'inbound' ? 'customer' : 'agent',
    at: occurredAt,
    content: body,
  }));
}

function modelEvidence(task: ReplyTask, crm: CrmContext): ReplyEvidence {
  const { profile = null, library = null, sources = [] } = libraryEvidence(task) ?? {};
  const found = { crm_followup: crm.activities, crm_quote: crm.quotes, knowledge: crm.knowledge };
  return {
    profile,
    library,
    crm: {
      matchedBy: crm.matchedBy,
      customer: crm.customer?.company ?? '',
      followUps: crm.activities.length,
      quotes: crm.quotes.length,
      knowledge: crm.knowledge.map(({ title, module, score }) => ({ title, module, score })),
      errors: crm.errors,
    },
    sources: [
      ...sources,
      ...Object.entries(found)
        .filter(([, rows]) => rows.length > 0)
        .map(([source]) => source),
    ],
  };
}
