import { withoutModels } from '../../../shared/text.ts';

const traces = [
  // A telephone number.
  /(?<![\d.])(?:\+\d(?:[ ()-]*\d){8,}|(?:86)?1[3-9]\d(?:[ -]?\d{4}){2}|(?:0|86[ -])\d{2,3}[ )-]*\d{3,4}[ -]?\d{4})(?!\d)/,
  /\w@[\w-]+\.[a-z]{2}|(?:https?:\/\/|www\.)[\w-]+\.[a-z]|[\w-]\.(?:com|cn|net)\b/i,
  /(?:微信|wechat|\bqq)(?:号| ?id)?\s*(?:[:：]\s*|(?=[a-z_-]*\d))[\w-]{5}/i,
  // With a name before it: the owner's own is taken out.
  /\S ?(?:有限公司|\bCo\b\.?,? ?Ltd)/i,
  /[¥￥] ?\d|\bRMB ?\d|\d ?(?:RMB\b|元)|[进货购本税]价[:： ]*\d/i,
];

/**
 * Whether a text on goods may lead customers to whoever supplies them, or tells what was paid. `own` are the names and the
 * site of whoever sells them.
 */
export function tellsOfSupplier(text: string, own: readonly string[]): boolean {
  // "Co., Ltd" is written in many ways.
  const names = own.map((name) => name.replace(/[\s,]+Co\b.*/i, ''));
  const others = withoutModels(text, names);
  return traces.some((trace) => trace.test(others));
}
