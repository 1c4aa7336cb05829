import { withoutModels } from '../../../shared/text.ts';

/** What a text on goods says only of people: how to reach them, who they are and what they were paid. */
const traces = [
  // A telephone number.
  /(?<!\d\.?)(?:(?:\+\d|0086)(?:[ ()-]*\d){8,}|(?:86)?1[3-9]\d(?:[ -]?\d{4}){2}|(?:0|86[ -])\d{2}[ )-]*\d[ )-]*\d{3,4}[ -]?\d{4})(?!\d)/,
  /\w@[\w-]+\.[a-z]{2}|(?:https?:\/\/|www\.)[\w-]+\.[a-z]|[\w-]\.(?:com|cn|net(?! weight))\b/i,
  // "Power: 750W.Net weight: 12 kg" only lacks a blank.
  /[\w-]\.net\b/,
  /(?:微信|旺旺|wechat|\bqq)(?:号| ?id)?\s*(?::\s*|(?=[a-z_-]*\d))[\w-]{5}/i,
  // With a name before it: the owner's own is taken out.
  /\S ?(?:有限公司|\bCo\b[., ]*Ltd)/i,
  /(?:[Mm]ade|[Mm]anufactured|[Pp]roduced|[Ss]upplied) by [A-Z][a-z]+ [A-Z]/,
  // Labels with something behind them. "Icemaker: 12 kg" and "地址: 1-247, 继电器: 2路" are none of these.
  /(?:(?:厂[家商名址]|[造产应货][厂商]|联系人|业务员)(?:[^\s,:保证]{0,4} *[:\t]| )|(?:公司|企业)(?:名称|信息)? *[:\t])[:\t ]*[^\s,;。]/,
  /(?<![a-z] )(?:manufacturer|maker(?!: *\d+(?: |kg))|producer|factory|supplier|vendor|seller|exporter|company|contact person|made by|manufactured by)s?(?: name| contact| details| info\w*)* *[:\t]+ *[^\s,.;]/i,
  /(?:地址|\badd(?:ress)?\.?)\s*[:\t].*(?:[省市县镇区村街]|路(?:(?<!: *\d+ ?路)|\d)|\b(?:road|rd|street|district|zone)\b)/i,
  /¥\s*\d|\bRMB\s*\d|\d\s*(?:RMB\b|元)|(?:成本|含税|\bcosts?) *[^\n,]{0,9}\d|[进货购本税厂发底低]价/i,
  // Between the same commas as a figure: "Factory price!" only praises the goods.
  /(?:^|,)(?=[^\n,]*\d)[^\n,]*(?:(?:factory|purchase|buying|lowest|minimum|supplier|wholesale|cost)\s+price|(?:unit|net)\s+cost)/im,
];

/**
 * Whether a text on goods may lead customers to whoever supplies them, or tells what was paid. `own` are the names and the
 * site of whoever sells them.
 */
export function tellsOfSupplier(text: string, own: readonly string[] = []): boolean {
  // "Co., Ltd" is written in many ways.
  const names = own.flatMap((name) => [name, name.replace(/[\s,]+Co\b.*/i, '')]);
  // Chinese texts have wide blanks and colons.
  const others = withoutModels(text, names).normalize('NFKC');
  return traces.some((trace) => trace.test(others));
}
