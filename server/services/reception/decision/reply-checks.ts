import { containsPrivateKnowledge } from '../../../../shared/knowledge/private-content.ts';
import { approvedCurrencies } from '../../../../shared/reception/business-records.ts';
import { withoutModels } from '../../../../shared/text.ts';
import { draftSafeText, receptionSafeText } from '../../ai-models/text-safety.ts';
import {
  englishUnit,
  englishWord,
  moneyClaims,
  numbersIn,
  numberValue,
  pieceUnits,
  wholeNumber,
} from '../../commercial-claims/amounts.ts';
import { commercialAssertionText, withoutListNumbers } from '../../commercial-claims/clauses.ts';
import { ungroundedCommercialClaim } from '../../commercial-claims/evidence-check.ts';
import type { ReceptionAuthorizationResult } from './authorized-answers.ts';
import type { ReceptionContext, ReceptionProductView } from './context.ts';
import type { ReceptionDecision } from './model-decision.ts';

// A model's reply is sent as it is or not at all: one doubt, and the customer gets the acknowledgement.

/** The phrase may go on: "discounts" begins with "discount". */
const begins = (words: string) => `(?<![\\p{Script=Latin}\\p{Nd}_])(?:${words})`;

const percentOrTime =
  /\d[\d,.]*\s*(?:[%％折]|days?|weeks?|months?|hours?|天|周|个月|小时|d[ií]as?|jours?|Tage|Wochen|дней|أيام|日|일)/iu;

const currencyMark = `(?:${approvedCurrencies.join('|')}|[₩₹₽฿₫₺])`;
const currencyName = englishUnit(
  '(?:US\\s+)?(?:dollars?|d[oó]lares|euros?|pounds?|yuan|yen|baht|rupees?|ro?ubles?|pesos?|reais|francs?|dirhams?|riyals?)',
);

/** Money beyond what drafts know. Codes count in capitals only: whoever may "try 5 samples" is offered no lira. */
const furtherMoney = [
  new RegExp(`(?<![\\p{L}\\p{N}])${currencyMark}\\s*\\d|\\d\\s*${currencyMark}(?!\\p{L})`, 'u'),
  new RegExp(`\\d\\s*(?:${currencyName}|英镑|卢比|卢布|韩元|泰铢|比索|法郎|块)`, 'iu'),
];

const promise = new RegExp(
  [
    begins('in\\s+stock|stock\\s*:|available\\s+for|immediate\\s+(?:dispatch|delivery|shipment)'),
    begins('we\\s+(?:can|will|shall)\\s+(?:deliver|ship|supply|offer)'),
    begins('(?:is|are|has|have)\\s+(?:[\\p{L}\\p{N}_]+[\\s-]+){0,3}(?:certified|certification|approved)'),
    begins('certification|certified|warranty|guarantee|IBAN|SWIFT|bank\\s+(?:account|details)'),
    begins('discount|descuento|Rabatt'),
    'en stock|em estoque|sofort lieferbar|скидк|в наличии|现货|有库存|立即发货|保证|承诺|认证|保修|收款账户|付款账户',
    '可以?(?:交货|供货|发货)|交期[是为]|折扣|优惠|متوفر|在庫あり|재고',
  ].join('|'),
  'iu',
);

/** Whether a reply promises anything. No number that stands elsewhere makes that good. */
export function containsCommercialAssertion(text: string): boolean {
  const said = commercialAssertionText(text);
  return (
    moneyClaims(said).length > 0 ||
    [...furtherMoney, percentOrTime, promise].some((pattern) => pattern.test(said))
  );
}

const customerQuantity = new RegExp(`(${wholeNumber})\\s*(${pieceUnits}|个)`, 'giu');

/** Pieces and sets, each with its kind. */
function customerQuantities(text: string): string[] {
  return Array.from(text.matchAll(customerQuantity), ([, value = '', unit = '']) => {
    return `${numberValue(value)} ${/set|套/i.test(unit) ? 'set' : 'piece'}`;
  });
}

/** Beside English and Chinese, one word for each language that replies are written in. */
const acknowledges = new RegExp(
  `已(?:记录|记下|了解)|需求|您(?:需要|希望|计划)|${englishWord('noted|understand|you (?:need|require|requested)|your (?:requirement|requested quantity)')}|` +
    'anotad|annotat|noté|notiert|запис|تسجيل|not ald|承知|알겠|ghi nhận|รับทราบ',
  'iu',
);
const offers = new RegExp(
  `报价|价格|交期|发货|供货|供应|起订|收款|订单已|确认订单|承诺|保证|${englishWord('can do|offer|price|MOQ|minimum|deliver|ship|supply|payment|paid|confirmed|guarantee|discount')}`,
  'iu',
);

/** Whether a reply says more than the facts do. To repeat how much the customer wants, or to ask about it, is no offer. */
export function ungroundedReceptionClaim(
  reply: string,
  products: readonly ReceptionProductView[],
  customerText: string,
): boolean {
  const asked = new Set(customerQuantities(customerText));
  const models = products.map(({ model }) => model);
  const clauses = withoutListNumbers(reply).split(/(?<=[;；。\n!?！？؟]|\.(?=\s|$))/);
  const kept = clauses.filter((clause) => {
    const named = customerQuantities(clause);
    if (named.length === 0 || named.some((quantity) => !asked.has(quantity))) return true;
    if (offers.test(clause) || moneyClaims(clause).length > 0) return true;
    const onlyAsks =
      /[?？؟]$/.test(clause) && numbersIn(withoutModels(clause, models)).length === named.length;
    return !onlyAsks && !acknowledges.test(clause);
  });
  return ungroundedCommercialClaim(kept.join('\n'), {
    products: products.map((product) => ({
      ...product,
      tierPrices: product.moq ? [{ quantity: product.moq, unitPrice: '' }] : [],
    })),
    quotes: [],
    today: '',
  });
}

const readsAttachment =
  /(?:I|we)\s+(?:can\s+see|have\s+(?:read|heard|reviewed))\s+(?:your|the)\s+(?:image|photo|audio|voice|file)|(?:图片|语音|附件)(?:显示|说明|里说)|我(?:已经?)?(?:看懂|听懂|识别)/i;
const claimsAttachment =
  /here\s+(?:is|are).{0,24}pdf|please\s+find.{0,16}attached|已(?:附上|提供).{0,12}(?:PDF|附件)/i;
const claimsSending = /已(?:发送|发给)|(?<![\p{L}])(?:I|we)\s+(?:have\s+)?(?:sent|attached)/iu;

/** Why the reply must not go out, or nothing. */
export function checkReceptionReply(
  { reply, sources, imageProductId, selectedProductId }: ReceptionDecision,
  authorized: ReceptionAuthorizationResult,
  context: ReceptionContext,
): string | undefined {
  const { products, facts, messages, redLines } = context;
  const isAuthorized = 'text' in authorized && authorized.text !== '';
  const customerText = () =>
    messages
      .filter(({ direction }) => direction === 'inbound')
      .map(({ body }) => body)
      .join('\n');
  const knowsProduct = (wanted: string) => products.some(({ id }) => id === wanted);
  const asWritten = (text: string) => text.replaceAll(/\s/g, '');

  if (readsAttachment.test(reply)) return '无法核实对客户附件内容的描述';
  if (claimsAttachment.test(reply) || (!imageProductId && claimsSending.test(reply))) {
    return '回复声称发送了不存在的附件';
  }
  const prohibited = redLines.crossedBy(reply);
  if (prohibited) return `回复含禁答项「${prohibited}」`;
  if (containsPrivateKnowledge(reply) || (reply && !draftSafeText(reply))) return '回复包含内部业务信息';
  if ('reason' in authorized) return authorized.reason;
  if (
    !isAuthorized &&
    ((!facts.allowQuotedPrices && moneyClaims(reply).length > 0) ||
      containsCommercialAssertion(reply) ||
      ungroundedReceptionClaim(reply, products, customerText()))
  ) {
    return '回复包含未获授权的价格或商业承诺';
  }
  if (reply && asWritten(reply) !== asWritten(receptionSafeText(reply)))
    return '回复含有不允许外发的敏感内容';
  if (sources.some((source) => !knownSources(context).has(source))) return '回复引用资料无法核对';
  if (imageProductId && !context.imageAssets.has(imageProductId)) return '所选图片不可用';
  if (selectedProductId && !knowsProduct(selectedProductId)) return '所选产品无法核对';
  return undefined;
}

function knownSources({ products, quotes, facts, businessAuthorizations }: ReceptionContext): Set<string> {
  const records = [...products, ...facts.knowledge, ...facts.publicFacts, ...businessAuthorizations];
  return new Set([
    facts.companySourceId,
    ...records.map(({ id }) => id),
    ...quotes.map(({ number }) => number),
  ]);
}
