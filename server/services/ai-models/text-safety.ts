import { containsPrivateKnowledge } from '../../../shared/knowledge/private-content.ts';
import { cutText } from '../../../shared/text.ts';

const privateLine =
  /成本|利润|毛利|底价|采购价|进货价|exwPrice|basePrice|profit|costCurrency|packagingCost|freightCost|(?:internal|our|factory|purchase)\s+cost/i;

/** The text without its lines on costs and profits: no model reads them and no customer. */
export function draftSafeText(text: string): string {
  if (containsPrivateKnowledge(text)) return '';
  return text
    .split(/\r?\n|(?<=[。;；])/)
    .filter((line) => !privateLine.test(line))
    .join('\n');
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

/** For a model's eyes: no costs, no names, no more than it needs. */
export function safeText(text: string, redact: (text: string) => string): string {
  return cutText(redact(draftSafeText(text)), 1_200);
}
