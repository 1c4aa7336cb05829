/**
 * Keeps internal costs, profits and commissions out of the knowledge base and of everything that a model reads.
 * Trade terms may be explained; a financial word together with a figure, or the name of a pricing field, is refused.
 */

const pricingFields = new Set(
  [
    'exwPrice',
    'packagingCost',
    'inlandFreight',
    'exportCustoms',
    'portCharges',
    'freightCost',
    'insuranceRate',
    'destinationCharges',
    'importDutyRate',
    'lastMile',
    'commissionRate',
    'bankFee',
    'costCurrency',
    'basePrice',
    'profitMode',
    'profitRate',
    'minProfitRate',
    'profitAmount',
    'profitMargin',
    'cost',
    'profit',
    'commission',
    '成本价',
    '利润率',
    '佣金率',
  ].map((name) => name.toLowerCase()),
);

const internalCost =
  /内部成本|产品成本|采购成本|出厂成本|成本价|成本明细|\b(?:internal cost|cost price|our (?:profit|margin|commission))\b/i;

export const financialWord = /利润|毛利|佣金|返佣|返点|\b(?:profit|margin|commission|rebate)s?\b/i;

/** "Commission is paid once 100% of the customer's payment is in" names a condition, not an amount. */
const paidInFull =
  /收[到齐]\s*(?:客户\s*)?100\s*%\s*货款|(?:receipt of|receiving)\s+100\s*%\s+(?:of\s+)?(?:the\s+)?customer(?:['’]s)?\s+payment/gi;

const numberWord =
  'zero|one|two|three|four|five|six|seven|eight|nine|ten|eleven|twelve|' +
  '(?:thir|four|fif|six|seven|eigh|nine)(?:teen|ty)|twenty|forty|hundred';

const figures = [
  /[$€£¥]\s*\d/,
  /\d[,.]*\s*(?:[%元成]|美元|欧元|英镑|人民币|美金|个点|(?:per\s*cent|USD|EUR|CNY|RMB|GBP)\b)/i,
  /\b(?:USD|EUR|CNY|RMB|GBP)\s*\d/i,
  /百分之[零一二两三四五六七八九十百点\d]/,
  /[零一二两三四五六七八九十百千万亿点](?:元|美元|欧元|个点|成)/,
  new RegExp(`\\b(?:${numberWord})(?:[\\s-]+[a-z]+){0,2}\\s+per\\s*cent\\b`, 'i'),
  new RegExp(
    `(?:${financialWord.source})\\s*(?:(?:(?:rate|amount|is|of)\\b|比例|金额|[率为是约:=])\\s*){0,3}[+-]?\\d`,
    'i',
  ),
];

/** The id of a request or the end of a fact's time is no amount of what the text before it names. */
const idOrDay = /^(?:[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}|\d{4}-\d\d-\d\d)$/i;

/** The path of the first internal financial content, such as "条目.data.detail", or null. */
export function privateKnowledgePath(value: unknown, root = '条目'): string | null {
  const texts: string[] = [];
  const waiting: Part[] = [{ path: root, name: '', value }];
  for (let part = waiting.pop(); part; part = waiting.pop()) {
    if (pricingFields.has(part.name.toLowerCase())) return part.path;
    if (typeof part.value === 'string') {
      if (isPrivate(part.value)) return part.path;
      if (!idOrDay.test(part.value)) texts.push(part.value);
    }
    for (const inner of partsOf(part).reverse()) waiting.push(inner);
  }
  // A word in one field and its amount in the next one say as much as one sentence.
  return isPrivate(texts.join('\n')) ? root : null;
}

export function containsPrivateKnowledge(value: unknown): boolean {
  return privateKnowledgePath(value) !== null;
}

interface Part {
  path: string;
  /** The field's name; empty in a list. */
  name: string;
  value: unknown;
}

function partsOf({ path, value }: Part): Part[] {
  if (typeof value !== 'object' || value === null) return [];
  if (Array.isArray(value))
    return value.map((item, index) => ({ path: `${path}[${index}]`, name: '', value: item }));
  return Object.entries(value).map(([name, inner]) => ({ path: `${path}.${name}`, name, value: inner }));
}

function isPrivate(text: string): boolean {
  const plain = text.normalize('NFKC');
  if (internalCost.test(plain)) return true;
  if (!financialWord.test(plain)) return false;
  const unsettled = plain.replace(paidInFull, '客户货款收齐');
  return figures.some((figure) => figure.test(unsettled));
}
