import { detectLanguage } from '../../../shared/translation/detect-language.ts';
import { cleanText } from './exchange-rules.ts';

/** What an automatic reply never does, unless its owner has rules of their own. */
export const DEFAULT_GUARDRAILS = [
  '不承诺价格、折扣、交期或库存，除非训练样本或 CRM 数据里有明确依据',
  '不编造公司资质、认证、证书、客户名单或成功案例',
  '不发送合同、付款账户、银行信息或任何敏感财务信息',
  '客户要求转人工、投诉、退款或涉及法律问题时，立即停止自动回复并提醒人工介入',
  '回复保持与训练档案一致的语言和语气，一次不超过 2 条短消息',
];

export interface StyleAnalysis {
  tone: string;
  guidelines: string[];
  signaturePhrases: string[];
  languages: string[];
  averageLength: number;
  /** The share of our texts with at least one emoji. */
  emojiRate: number;
}

const GREETING =
  /^(?:hi|hello|hey|dear|greetings|good morning|good afternoon|good evening|你好|您好|亲爱的)/i;
const CLOSING = /best regards|kind regards|regards|sincerely|thanks|thank you|此致|祝好|谢谢|感谢/i;

/** How we write, from our texts and those of the customers, in the order of their times. */
export function analyzeStyle(outbound: readonly string[], inbound: readonly string[]): StyleAnalysis {
  const texts = outbound.filter(Boolean);
  const count = texts.length;
  const share = (pattern: RegExp) => (count ? texts.filter((text) => pattern.test(text)).length / count : 0);
  const averageLength = count ? Math.round(texts.reduce((total, text) => total + text.length, 0) / count) : 0;
  const emojiRate = share(/\p{Extended_Pictographic}/u);
  const languages = mostFrequent([...inbound, ...outbound].filter(Boolean).map(detectLanguage)).slice(0, 4);
  const signaturePhrases = signaturePhrasesOf(texts);
  const guidelines = [
    `回复长度参考训练样本，平均约 ${averageLength || 40} 字，避免长篇大论`,
    share(GREETING) > 0.3 ? '开头保留固定的问候语习惯' : '直接进入正题，不额外寒暄',
    share(CLOSING) > 0.2 ? '结尾保留固定的收尾与署名习惯' : '结尾简短，不重复客套',
    share(/[?？]/) > 0.3 ? '每条回复以一个明确的下一步问题收尾' : '给出明确结论后再补充必要信息',
    languages.length > 0 ? `客户主要使用 ${languages.join(' / ')}，沿用同一语言回复` : '按客户来信语言回复',
  ];
  if (signaturePhrases[0]) guidelines.push(`优先复用训练样本中的高频表达，例如「${signaturePhrases[0]}」`);
  const tone = toneOf(averageLength, emojiRate);
  return { tone, guidelines, signaturePhrases, languages, averageLength, emojiRate };
}

function toneOf(averageLength: number, emojiRate: number): string {
  if (averageLength <= 60) return emojiRate >= 0.15 ? '简短热情，带少量表情' : '简短直接';
  if (emojiRate >= 0.15) return '友好详细，带少量表情';
  return averageLength >= 220 ? '正式详尽，偏商务书面' : '专业友好，以信息为主';
}

/** How our texts often begin. */
function signaturePhrasesOf(texts: readonly string[]): string[] {
  const openings = texts.slice(0, 200).map((text) =>
    cleanText(text)
      .slice(0, 48)
      .replace(/[，。,.!！:：]/g, ' ')
      .split(' ')
      .filter(Boolean)
      .slice(0, 5)
      .join(' '),
  );
  return mostFrequent(
    openings.filter((opening) => opening.length >= 6),
    2,
  ).slice(0, 6);
}

/** Of equally frequent values the one that came first. */
function mostFrequent(values: readonly string[], atLeast = 1): string[] {
  const counts = new Map<string, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts]
    .filter(([, count]) => count >= atLeast)
    .sort(([, left], [, right]) => right - left)
    .map(([value]) => value);
}

interface Counts {
  conversationCount: number;
  messageCount: number;
  exchangeCount: number;
}

export function buildRuleSummary(
  { conversationCount, messageCount, exchangeCount }: Counts,
  { tone, averageLength }: Pick<StyleAnalysis, 'tone' | 'averageLength'>,
  exampleCount: number,
): string {
  const examples =
    exampleCount > 0
      ? `已选出 ${exampleCount} 组高质量问答作为话术样板。`
      : '暂时没有足够完整的一问一答，建议先补充我方已回复的聊天记录。';
  return (
    `基于 ${conversationCount} 个会话、${messageCount} 条消息、${exchangeCount} 组问答提炼。` +
    `语气判定：${tone}；我方回复平均 ${averageLength} 字。${examples}`
  );
}
