import { createHash } from 'node:crypto';
import {
  type ConversationAnalysis,
  type CustomerTrait,
  type Level,
  openQuestionKey,
} from '../../../shared/intelligence/conversation-analysis.ts';
import { cutText } from '../../../shared/text.ts';
import type { AnalysedMessage } from '../../db/intelligence/analysed-messages.ts';
import type { SuggestedFollowUp } from '../../db/intelligence/conversation-followups.ts';

interface IntentRule {
  key: string;
  label: string;
  isIn: (text: string) => boolean;
  /** The step that it suggests. */
  title: string;
  /** Also a key point of the analysis. */
  reason: string;
  priority: 'high' | 'medium';
}

/** What an analysis finds in the messages; all the rest follows from the traits. */
export interface Findings {
  traits: CustomerTrait[];
  followups: SuggestedFollowUp[];
}

const HOUR_MS = 3_600_000;
const words = (pattern: RegExp) => (text: string) => pattern.test(text);

/** What customers want, in the order in which it is told. English words count only as a whole. */
export const intentRules: readonly IntentRule[] = [
  {
    key: 'quote',
    label: '价格敏感',
    isIn: words(/\b(?:quote|quotation|price|cost)\b|报价|价格|多少钱/i),
    title: '准备并发送报价',
    reason: '客户在对话中询问价格或报价',
    priority: 'high',
  },
  {
    key: 'sample',
    label: '样品意向',
    isIn: words(/\b(?:samples?|catalog(?:ue)?)\b|样品|目录|试样/i),
    title: '确认样品或目录需求',
    reason: '客户表现出样品、目录或试用意向',
    priority: 'high',
  },
  {
    key: 'quantity',
    label: '有明确采购量',
    isIn: namesQuantity,
    title: '确认数量与规格',
    reason: '客户提到明确数量，需要核对规格和可供数量',
    priority: 'high',
  },
  {
    key: 'delivery',
    label: '关注交期',
    isIn: words(/\b(?:lead\s*time|delivery|ship|shipping)\b|交期|交货|发货|多久/i),
    title: '确认交期与物流方案',
    reason: '客户询问交期、发货或运输安排',
    priority: 'medium',
  },
  {
    key: 'payment',
    label: '关注交易条款',
    isIn: words(/\b(?:payment|terms?|FOB|CIF|EXW)\b|付款|条款|账期/i),
    title: '确认付款与贸易条款',
    reason: '客户涉及付款方式或贸易条款',
    priority: 'medium',
  },
  {
    key: 'complaint',
    label: '存在风险信号',
    isIn: words(/\b(?:complaint|problem|late|refund|issue)\b|投诉|问题|延迟|退款|不满意/i),
    title: '优先处理客户风险',
    reason: '对话包含投诉、延误或不满意信号',
    priority: 'high',
  },
];

const numbers = /([a-z_]?)\d[\d,.]*\s*((?:units?|pcs?|pieces?|sets?)(?!\w)|[箱件台吨])?/gi;

/** Goes through each run of digits once, however long it is. */
function namesQuantity(text: string): boolean {
  for (const [, letter, unit] of text.matchAll(numbers)) if (!letter && unit) return true;
  return false;
}

const strongIntents = ['quote', 'sample', 'quantity'];
const isStrong = (intents: readonly IntentRule[]) => intents.some(({ key }) => strongIntents.includes(key));
const isComplaint = (intents: readonly IntentRule[]) => intents.some(({ key }) => key === 'complaint');

export const shortHash = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16);

/** What the rules find. Each new message of the customer renews the suggestions. */
export function analyzeMessages(
  messages: readonly AnalysedMessage[],
  language: string | undefined,
  now: number,
): Findings {
  const inbound = messages.filter(({ direction }) => direction === 'inbound');
  const inboundIds = inbound.map(({ id }) => id);
  const found = intentRules
    .map((rule) => ({ rule, evidence: inbound.filter(({ body }) => rule.isIn(body)).map(({ id }) => id) }))
    .filter(({ evidence }) => evidence.length > 0);
  const intents = found.map(({ rule }) => rule);
  const hours = isComplaint(intents) ? 4 : isStrong(intents) ? 24 : 48;
  const hash = shortHash(inboundIds.join(','));
  const suggest = (
    { key, title, reason, priority }: Omit<IntentRule, 'label' | 'isIn'>,
    evidenceMessageIds: string[],
  ): SuggestedFollowUp => ({
    sourceKey: `${key}:${hash}`,
    title,
    reason,
    priority,
    dueAt: new Date(now + hours * HOUR_MS).toISOString(),
    evidenceMessageIds,
  });
  const question = {
    key: openQuestionKey,
    title: '澄清客户采购需求',
    reason: '当前没有足够证据判断客户需求，需要主动提问确认',
    priority: 'medium' as const,
  };
  return {
    traits: [
      ...found.map(({ rule: { key, label }, evidence }) => ({
        key,
        label,
        value: '已从对话识别',
        confidence: key === 'complaint' ? 0.93 : 0.84,
        evidenceMessageIds: evidence,
      })),
      ...languageTrait(inboundIds, language),
    ],
    followups:
      found.length > 0
        ? found.map(({ rule, evidence }) => suggest(rule, evidence))
        : [suggest(question, inboundIds.slice(-3))],
  };
}

const FOUND = 0.9;

function languageTrait(evidenceMessageIds: string[], value: string | undefined): CustomerTrait[] {
  if (!value || evidenceMessageIds.length === 0) return [];
  return [{ key: 'language', label: '主要沟通语言', value, confidence: FOUND, evidenceMessageIds }];
}

/** Whether the analysis names another language, which nobody has confirmed. */
export function tellsOtherLanguage(
  { traits }: Pick<ConversationAnalysis, 'traits'>,
  language?: string,
): boolean {
  const told = traits.find(({ key, confidence }) => key === 'language' && confidence === FOUND);
  return told !== undefined && told.value !== language;
}

type Conclusions = Pick<
  ConversationAnalysis,
  'summary' | 'keyPoints' | 'buyingIntent' | 'riskLevel' | 'nextAction'
>;

/** What the traits come down to, whoever found them. */
export function conclusionsOf(
  messages: readonly AnalysedMessage[],
  traits: readonly CustomerTrait[],
): Conclusions {
  // A model may tell of one intent in several traits.
  const keys = new Set(traits.map(({ key }) => key));
  const intents = [...keys].flatMap((key) => intentRules.find((rule) => rule.key === key) ?? []);
  const isRisky = isComplaint(intents);
  const isEager = isStrong(intents);
  const hasTerms = intents.some(({ key }) => key === 'delivery' || key === 'payment');
  return {
    summary: buildSummary(messages, intents),
    keyPoints: intents.map(({ reason }) => reason),
    buyingIntent: level(isEager, intents.length > 0),
    riskLevel: level(isRisky, hasTerms),
    nextAction: isRisky
      ? '在 24 小时内确认问题、责任人和补救方案'
      : isEager
        ? '根据客户明确需求补齐规格、数量和报价，并确认下一步'
        : '发送一个澄清问题，确认客户产品、数量和时间需求',
  };
}

function level(isHigh: boolean, isMedium: boolean): Level {
  if (isHigh) return 'high';
  return isMedium ? 'medium' : 'low';
}

export function buildSummary(messages: readonly AnalysedMessage[], intents: readonly IntentRule[]): string {
  const inbound = messages.filter(({ direction }) => direction === 'inbound');
  const last = inbound.at(-1);
  if (!last) return '当前没有客户入站消息，暂时无法形成客户判断。';
  const said = `客户最近消息：“${cutText(last.body.replace(/\s+/g, ' ').trim(), 120)}”。`;
  if (intents.length === 0) return `${said}暂未识别明确采购意向，建议通过问题确认需求。`;
  const labels = intents.map(({ label }) => label).join('、');
  return `${said}已识别：${labels}。结论基于 ${inbound.length} 条客户消息。`;
}
