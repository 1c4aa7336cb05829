import { cutText } from '../../../shared/text.ts';
import type { TrainingLibraryKind } from '../../../shared/training/training-library.ts';

// Whether a sentence from a chat is worth a place in the library, and what is left of it there.

const LEADING_TIMESTAMP =
  /^\s*(?:\[\d{4}[-/]\d{1,2}[-/]\d{1,2}[^\]]*\]|\d{4}[-/]\d{1,2}[-/]\d{1,2}\s+\d{1,2}:\d{2}(?::\d{2})?\s*[-–]?)\s*/;
const ATTACHMENT_WITH_SIZE =
  /^.{1,80}\.(?:pdf|docx?|xlsx?|pptx?|jpe?g|png|gif|webp|zip|rar|mp4|mov|heic)\s*\(\s*\d+(?:\.\d+)?\s*[kmg]b\s*\)$/i;

/** Messages of the chat application, not of either party. */
const SYSTEM_PHRASES = [
  '对方撤回了一条消息',
  '撤回了一条消息',
  '消息已发出，但被对方拒收',
  '该消息已被删除',
  '你已添加了',
  '以上是打招呼的内容',
  '加入了群聊',
  '移出了群聊',
  '此消息已过期',
];
const PLACEHOLDER_ONLY =
  /^(?:\[(?:图片|视频|语音|文件|位置|名片|链接|表情|动画表情|贴纸|GIF|视频通话|语音通话)\]|[\s\p{Extended_Pictographic}\p{Emoji_Component}]+)$/u;
const TRUNCATED_TAIL = /(?:\.{3,}|…+|因为|所以|但是|如果|以及|而且)$/;

/** Four Chinese characters say as much as twelve Latin letters. */
const MIN_SAMPLE_WEIGHT = 12;
const CJK_CHAR = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff01-\uff60]/;

const TAG_KEYWORDS: [tag: string, pattern: RegExp][] = [
  ['报价', /报价|价格|单价|price|quot/i],
  ['交期', /交期|货期|工期|lead\s*time|deliver/i],
  ['认证', /认证|证书|资质|certificat|rohs|\bce\b|\biso\b/i],
  ['包装', /包装|装箱|外箱|pack|carton/i],
  ['样品', /样品|打样|sample/i],
  ['起订量', /起订|最小订|\bmoq\b/i],
  ['规格', /规格|参数|型号|spec|datasheet|dimension/i],
  ['付款', /付款|定金|尾款|账期|payment|\bt\/t\b|\bl\/c\b/i],
  ['物流', /运费|物流|海运|空运|fob|\bcif\b|shipping/i],
  ['售后', /售后|质保|保修|退换|warrant/i],
];

interface CleanSample {
  question: string;
  answer: string;
  tags: string[];
}

/** Nothing for a sample that must not become a candidate. */
export function cleanProfileSample(
  kind: TrainingLibraryKind,
  rawQuestion: string,
  rawAnswer: string,
): CleanSample | undefined {
  const question = cutText(normalizeSampleText(rawQuestion), 2000);
  const answer = cutText(normalizeSampleText(rawAnswer), 8000);
  const both = `${question}\n${answer}`;
  const isUseless =
    (kind === 'qa' && (question.length < 2 || TRUNCATED_TAIL.test(question))) ||
    sampleWeight(answer) < MIN_SAMPLE_WEIGHT ||
    PLACEHOLDER_ONLY.test(answer) ||
    TRUNCATED_TAIL.test(answer) ||
    SYSTEM_PHRASES.some((phrase) => both.includes(phrase));
  if (isUseless) return undefined;
  const tags = TAG_KEYWORDS.filter(([, pattern]) => pattern.test(both)).map(([tag]) => tag);
  return { question, answer, tags: tags.slice(0, 6) };
}

/** Without the times and attachments that a copied chat brings along. */
export function normalizeSampleText(text: string | undefined): string {
  return (text ?? '')
    .split(/\r\n|\r|\n/)
    .map((line) =>
      line
        .replace(LEADING_TIMESTAMP, '')
        .replace(/[ \t]+/g, ' ')
        .trim(),
    )
    .filter((line) => line && !ATTACHMENT_WITH_SIZE.test(line))
    .join('\n')
    .trim();
}

const sampleWeight = (text: string) =>
  Array.from(text).reduce((weight, character) => weight + (CJK_CHAR.test(character) ? 3 : 1), 0);
