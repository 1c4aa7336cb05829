import { containsPrivateKnowledge, financialWord } from '../../../shared/knowledge/private-content.ts';
import { cutText } from '../../../shared/text.ts';
import { tellsOfSupplier } from '../products/supplier-traces.ts';

const privateLine =
  /成本(?!、?(?:保险费)?加运费$)|利润|毛利|底价|采购价|进货价|exwPrice|basePrice|profit|costCurrency|packagingCost|freightCost|\b(?:internal|our|factory|purchase)\s+cost/i;

/** The text without its lines on costs and profits: no model reads them and no customer. */
export function draftSafeText(text: string): string {
  if (containsPrivateKnowledge(text)) return '';
  return text
    .replaceAll('\r\n', '\n')
    .split(/(?<=[\n。;；])/)
    .filter((line) => !privateLine.test(line.trimEnd()))
    .join('')
    .replace(/\n$/, '');
}

/** Many full stops end no sentence: "Foo Co., Ltd. Ningbo, No. 8 Gongye Rd. Cixi", "approx. USD 5". */
const sentenceEnd = /(?<=[\n|。;；])|(?<=[a-z]{4}\. )(?=[A-Z][a-z])/;

/** What a model may learn of a text about a product: no sentence that tells of its supplier. */
export function publicFactText(text: string): string {
  const told = text.split(sentenceEnd).filter((sentence) => !tellsOfSupplier(sentence));
  return draftSafeText(told.join(''));
}

/**
 * Whether a model may learn this of a product. Its name may be what gives a figure away: "底价" and "USD 2" are a lowest
 * price only together.
 */
export function isPublicFact(name: string, value: string): boolean {
  const fact = `${name}: ${value}`;
  const isPrivate = /cost|profit|commission|成本|利润|佣金/i.test(name) || tellsOfSupplier(fact);
  return !isPrivate && draftSafeText(fact) !== '' && !containsPrivateKnowledge({ [name]: value });
}

const labelledSecret = new RegExp(
  '(?:api[_\\- ]?key|access[_\\- ]?token|password|secret|私钥|密钥|口令|密码|bearer\\s+\\S+)\\s*[:：=]?\\s*\\S|' +
    'sk-[\\w-]{12}|-----BEGIN [A-Z ]*PRIVATE KEY-----',
  'i',
);

/**
 * What AI reception may tell a model: nothing of a text that may hold a secret, else the lines without costs. It takes
 * one value at a time, since emptying one must not harm its neighbours.
 */
export function receptionSafeText(value: unknown, limit = 6000): string {
  if (typeof value !== 'string' || labelledSecret.test(value.normalize('NFKC'))) return '';
  return cutText(draftSafeText(value), limit);
}

/** The same of what an owner asks of all replies: "Never mention our cost" must not silence the sentences around it. */
export function receptionSafeSentences(text: string): string {
  const told = text.split(/(?<=[\n。；！？]|[a-z]{3}[.!?;] )/).filter(draftSafeText);
  // "No word on commission." makes the next sentence's "30 %" one.
  const others = told.filter((sentence) => !financialWord.test(sentence));
  return receptionSafeText(told.join('')) || receptionSafeText(others.join(''));
}

/** A record with each text in it changed, however deep it stands. */
export function withTexts<Value>(value: Value, change: (text: string) => string): Value;
export function withTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value);
  if (Array.isArray(value)) return value.map((inner) => withTexts(inner, change));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, withTexts(inner, change)]));
}

/** For a model's eyes: no costs, no names, no more than it needs. */
export function safeText(text: string, redact: (text: string) => string): string {
  return cutText(redact(draftSafeText(text)), 1_200);
}
