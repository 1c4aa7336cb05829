import type { ConversationStage, Message } from '../types.ts';

// How far a sale has come: the stages shown, the values stored, and the stage that the messages themselves suggest.

export const salesStages = ['初步接触', '需求确认', '已报价', '样品评估', '商务确认', '待客户确认'] as const;
type SalesStage = (typeof salesStages)[number];

/** The stages stored with a conversation, and their names. */
export const conversationStages: Readonly<Record<ConversationStage, string>> = {
  first_contact: '首次接触',
  inquiry: '询价',
  quoting: '报价中',
  sample: '样品',
  negotiation: '谈判',
  silent: '沉默',
};

/** Stored values, older ones too. Those that say nothing of a sale's progress, such as "售后", are missing. */
const shownStages = new Map<unknown, SalesStage>([
  ...salesStages.map((stage) => [stage, stage] as const),
  ['first_contact', '初步接触'],
  ['首次接触', '初步接触'],
  ['inquiry', '需求确认'],
  ['询价', '需求确认'],
  ['询盘', '需求确认'],
  ['quoting', '已报价'],
  ['报价中', '已报价'],
  ['比价', '已报价'],
  ['sample', '样品评估'],
  ['样品', '样品评估'],
  ['negotiation', '商务确认'],
  ['谈判', '商务确认'],
  ['议价', '商务确认'],
  ['待付款', '待客户确认'],
]);

export function normalizeSalesStage(value: unknown): SalesStage | null {
  return shownStages.get(value) ?? null;
}

interface SalesStageSources {
  contactStageOverride?: string | null | undefined;
  conversationStageOverride?: string | null | undefined;
  ruleStage?: string | null | undefined;
  aiStage?: string | null | undefined;
}

interface SalesStageResolution {
  stage: SalesStage | null;
  source: 'contact_override' | 'conversation_override' | 'rules' | 'ai' | 'none';
  rawValue: string | null;
  /** A person chose this stage. */
  confirmed: boolean;
  rawSources: SalesStageSources;
}

/** The first source that has a value decides, even when that value is no sales stage. */
export function resolveSalesStage(sources: SalesStageSources): SalesStageResolution {
  const rawSources = { ...sources };
  const candidates = [
    ['contact_override', sources.contactStageOverride],
    ['conversation_override', sources.conversationStageOverride],
    ['rules', sources.ruleStage],
    ['ai', sources.aiStage],
  ] as const;
  for (const [source, rawValue] of candidates) {
    // Silence tells of the contact with a customer, not of the sale.
    if (!rawValue || rawValue === 'silent' || rawValue === '沉默') continue;
    const stage = normalizeSalesStage(rawValue);
    const confirmed = stage !== null && source.endsWith('_override');
    return { stage, source, rawValue, confirmed, rawSources };
  }
  return { stage: null, source: 'none', rawValue: null, confirmed: false, rawSources };
}

export interface StageInference {
  stage: ConversationStage;
  stageSource: 'manual' | 'rules';
  stageSummary: string;
  stageEvidenceMessageIds: string[];
}

type StageMessage = Pick<Message, 'id' | 'direction' | 'body' | 'occurredAt' | 'revokedAt' | 'imported'>;

const bargaining =
  /\b(?:discount|counter[ -]?offer|negotiate|negotiation|best price)\b|折扣|还价|议价|再便宜|价格能否/i;
const samples = /\bsamples?\b|样品|试样/i;
const priceAsked = /\b(?:quote|quotation|price|cost)\b|报价|价格|多少钱/i;
const priceNamed = /\b(?:quote|quotation|price)\b|报价|单价|价格/i;
const pricedAmount = /(?:\b(?:USD|EUR|GBP)|[$€£])\s*\d/i;

/** A text that none of them fits tells nothing of a sale. */
export const saleSignals = [bargaining, samples, priceAsked, priceNamed, pricedAmount];

/** The newest message that speaks of the sale decides; an override by the user wins over all. */
export function inferConversationStage(
  messages: readonly StageMessage[],
  override: ConversationStage | null = null,
): StageInference {
  if (override && override !== 'silent') {
    return {
      stage: override,
      stageSource: 'manual',
      stageSummary: `已手动设为${conversationStages[override]}。`,
      stageEvidenceMessageIds: [],
    };
  }
  const newestFirst = messages
    .filter((message) => !message.revokedAt && !message.imported)
    .sort((a, b) => Date.parse(a.occurredAt) - Date.parse(b.occurredAt))
    .reverse();
  for (const message of newestFirst) {
    const signal = stageSignal(message);
    if (signal) return { ...signal, stageSource: 'rules', stageEvidenceMessageIds: [message.id] };
  }
  const lastInbound = newestFirst.find((message) => message.direction === 'inbound');
  return {
    stage: 'first_contact',
    stageSource: 'rules',
    stageSummary: newestFirst.length
      ? '尚未从消息中识别到报价、样品或谈判信号。'
      : '尚无聊天记录，等待首次接触。',
    stageEvidenceMessageIds: lastInbound ? [lastInbound.id] : [],
  };
}

function stageSignal({
  body,
  direction,
}: StageMessage): Pick<StageInference, 'stage' | 'stageSummary'> | null {
  if (bargaining.test(body)) return { stage: 'negotiation', stageSummary: '最近对话涉及议价或折扣。' };
  if (samples.test(body)) return { stage: 'sample', stageSummary: '最近对话涉及样品。' };
  if (direction === 'outbound') {
    return isQuote(body) ? { stage: 'quoting', stageSummary: '已在出站消息中识别到具体价格或报价。' } : null;
  }
  return priceAsked.test(body)
    ? { stage: 'inquiry', stageSummary: '客户在入站消息中询问价格或报价。' }
    : null;
}

/** Whether a text names a price: an amount with its currency, or a word for price with a figure after it. */
export function isQuote(text: string): boolean {
  const price = text.search(priceNamed);
  return (price >= 0 && /\d/.test(text.slice(price))) || pricedAmount.test(text);
}
