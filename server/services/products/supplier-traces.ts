import { withoutModels } from '../../../shared/text.ts';

// What a text on goods says only of people. It is read as plain text: Chinese ones have wide blanks and colons.

/** How to reach them. */
const contacts = [
  // Numbers with the code of a country, of mobile phones, and with the code of a town.
  /(?<!\d\.?)(?:\+\d|0086)(?:[ ()-]*\d){8,}(?!\d)/,
  /(?<!\d\.?)(?:86)?1[3-9]\d(?:[ -]?\d{4}){2}(?!\d)/,
  /(?<!\d\.?)(?:0|86[ -])\d{2}[ )-]*\d[ )-]*\d{3,4}[ -]?\d{4}(?!\d)/,
  /\w@[\w-]+\.[a-z]{2}/i,
  /(?:https?:\/\/|www\.)[\w-]+\.[a-z]/i,
  /[\w-]\.(?:com|cn)\b/i,
  // "Power: 750W.Net weight: 12 kg" only lacks a blank.
  /[\w-]\.net\b/,
  /[\w-]\.net\b(?! weight)/i,
  /(?:微信|旺旺|wechat|\bqq)(?:号| ?id)?\s*(?::\s*|(?=[a-z_-]*\d))[\w-]{5}/i,
  // "继电器: 2路" are two relays.
  /(?:地址|\badd(?:ress)?\.?)\s*[:\t].*(?:[省市县镇区村街]|路\d|(?<!: *\d+ ?)路|\b(?:road|rd|street|district|zone)\b)/i,
];

/** Who they are. */
const names = [
  // With a name before it: the owner's own is taken out.
  /\S ?(?:有限公司|\bCo\b[., ]*Ltd)/i,
  /(?:[Mm]ade|[Mm]anufactured|[Pp]roduced|[Ss]upplied) by [A-Z][a-z]+ [A-Z]/,
  // Labels with something behind them. "厂家保证: 2年" and "Icemaker: 12 kg" are none of these.
  /(?:厂[家商名址]|[造产应货][厂商]|联系人|业务员)(?:[^\s,:保证]{0,4} *[:\t]| )[:\t ]*[^\s,;。]/,
  /(?:公司|企业)(?:名称|信息)? *[:\t][:\t ]*[^\s,;。]/,
  /(?<![a-z] )(?:manufacturer|maker(?!: *\d+(?: |kg))|producer|factory|supplier|vendor|seller|exporter|company|contact person|made by|manufactured by)s?(?: name| contact| details| info\w*)* *[:\t]+ *[^\s,.;]/i,
];

/** What they were paid. */
const prices = [
  /(?:¥|\bRMB)\s*\d|\d\s*(?:RMB\b|元)/i,
  /(?:成本|含税|\bcosts?) *[^\n,]{0,9}\d/i,
  /[进货购本税厂发底低]价/,
  // Between the same commas as a figure: "Factory price!" only praises the goods.
  /(?:^|,)(?=[^\n,]*\d)[^\n,]*(?:(?:factory|purchase|buying|lowest|minimum|supplier|wholesale|cost)\s+price|(?:unit|net)\s+cost)/im,
];

const traces = [...contacts, ...names, ...prices];

/**
 * Whether a text on goods may lead customers to whoever supplies them, or tells what was paid. `own` are the names and the
 * site of whoever sells them.
 */
export function tellsOfSupplier(text: string, own: readonly string[] = []): boolean {
  // "Co., Ltd" is written in many ways.
  const ownNames = own.flatMap((name) => [name, name.replace(/[\s,]+Co\b.*/i, '')]);
  const others = withoutModels(text, ownNames).normalize('NFKC');
  return traces.some((trace) => trace.test(others));
}
