import { containsPrivateKnowledge } from '../../../../shared/knowledge/private-content.ts';
import {
  type BusinessAuthorization,
  type CommercialSelection,
  type PublicFact,
  type ReceptionUnit,
  validBusinessDate,
} from '../../../../shared/reception/business-records.ts';
import { receptionSafeText } from '../../ai-models/text-safety.ts';
import type { ReceptionProductView, ReceptionQuoteView } from './context.ts';
import { inLanguage } from './customer-texts.ts';

// Commercial answers are the program's own sentences, each made of one approval that a person has entered. The model only
// says which one, and never writes a number.

export interface AuthorizationContext {
  accountId: string;
  conversationId: string;
  now: number;
  /** Today. */
  day: string;
  products: readonly ReceptionProductView[];
  quotes: readonly ReceptionQuoteView[];
  /** What the customer is asking about. */
  selectedProductId: string | undefined;
  /** What they said last of how much they want. */
  requiredQuantity: { value: number; unit: ReceptionUnit } | undefined;
}

export type ReceptionAuthorizationResult = { text: string; ids: string[] } | { reason: string };

/** Both days count. A stored day that doesn't exist is none. */
export function currentlyValid(from: string, until: string, day: string): boolean {
  return validBusinessDate(from) && validBusinessDate(until) && from <= day && day <= until;
}

/** The facts that a model may read, without what is internal in them. */
export function publicReceptionFacts(facts: readonly PublicFact[], day: string) {
  return facts
    .filter(({ visibility, validFrom, validUntil }) => {
      return visibility === 'public' && currentlyValid(validFrom, validUntil, day);
    })
    .filter((fact) => !containsPrivateKnowledge(fact))
    .map(({ id, kind, productId, content, source, conditions, validFrom, validUntil }) => ({
      id,
      kind,
      productId,
      content: receptionSafeText(content),
      source: receptionSafeText(source, 500),
      conditions: receptionSafeText(conditions, 500),
      validFrom,
      validUntil,
    }))
    .filter(({ content, source }) => content && source);
}

export function applicableAuthorizations(
  rules: readonly BusinessAuthorization[],
  context: AuthorizationContext,
): BusinessAuthorization[] {
  const { accountId, conversationId, now, day, products, selectedProductId } = context;
  const productId = selectedProductId ?? (products.length === 1 ? products[0]?.id : undefined);
  return rules.filter(
    (rule) =>
      currentlyValid(rule.validFrom, rule.validUntil, day) &&
      rule.quantityMin <= rule.quantityMax &&
      Date.parse(rule.approvedAt) <= now &&
      (!rule.accountId || rule.accountId === accountId) &&
      (!rule.conversationId || rule.conversationId === conversationId) &&
      rule.productId === productId &&
      products.some(({ id }) => id === productId) &&
      receptionSafeText(rule.source) !== '' &&
      receptionSafeText(rule.approvedBy) !== '' &&
      isComplete(rule),
  );
}

function isComplete(rule: BusinessAuthorization): boolean {
  const isPriced = rule.currency !== null && rule.unitPrice !== null && rule.incoterm !== null;
  switch (rule.kind) {
    case 'price':
      return isPriced;
    case 'discount':
      return isPriced && rule.discountPercent !== null;
    case 'leadTime':
      return rule.leadDays !== null;
    case 'stock':
      return rule.stockQuantity !== null;
    case 'certification':
      return receptionSafeText(rule.certification) !== '';
    case 'moq':
      return true;
  }
}

/** One sentence for each selection, or the reason why there is none at all. */
export function authorizeReceptionReply(
  selections: readonly CommercialSelection[],
  rules: readonly BusinessAuthorization[],
  context: AuthorizationContext,
  language: string,
): ReceptionAuthorizationResult {
  const applicable = applicableAuthorizations(rules, context);
  const sentences: string[] = [];
  for (const selection of selections) {
    const rule = applicable.find(({ id }) => id === selection.ruleId);
    const product = context.products.find(({ id }) => id === rule?.productId);
    if (!rule || !product) return { reason: '商业授权不存在、已过期或不适用于当前账号与客户' };
    const required = context.requiredQuantity;
    const quantity = selection.quantity ?? required?.value;
    const reason = refusalOf(rule, product.model, quantity, context);
    if (reason) return { reason };
    sentences.push(sentenceOf(rule, product.model, quantity, language));
  }
  return { text: sentences.join('\n\n'), ids: selections.map(({ ruleId }) => ruleId) };
}

function refusalOf(
  rule: BusinessAuthorization,
  model: string,
  quantity: number | undefined,
  { requiredQuantity: required, quotes, day }: AuthorizationContext,
): string | undefined {
  if (required && (required.unit !== rule.unit || required.value !== quantity)) {
    return '授权单位或数量与客户最新需求不符';
  }
  if (quantity !== undefined && (quantity < rule.quantityMin || quantity > rule.quantityMax)) {
    return '客户数量超出业务授权范围';
  }
  if (rule.kind === 'stock' && (quantity ?? 0) > (rule.stockQuantity ?? 0)) return '客户数量超过已授权库存';
  if (rule.quoteNumber && !quotes.some((quote) => agrees(quote, rule, model, quantity, day))) {
    return '关联报价的产品、币种、数量、单位或条款已变化';
  }
  return undefined;
}

function agrees(
  quote: ReceptionQuoteView,
  rule: BusinessAuthorization,
  model: string,
  quantity = rule.quantityMin,
  day: string,
): boolean {
  return (
    quote.number === rule.quoteNumber &&
    quote.validUntil >= day &&
    quote.currency === rule.currency &&
    quote.lines.some(
      (line) =>
        line.model === model &&
        line.unit === rule.unit &&
        Number(line.quantity) === quantity &&
        Number(line.unitPrice) === rule.unitPrice &&
        line.incoterm === rule.incoterm,
    )
  );
}

const labels = {
  en: {
    lead: 'Authorized lead time',
    stock: 'Authorized available quantity',
    cert: 'Confirmed certification',
    moq: 'Authorized minimum order',
    price: 'Authorized unit price',
    discount: 'Authorized discount',
    scope: 'Applies only to',
  },
  'zh-CN': {
    lead: '已授权交期',
    stock: '已授权可供数量',
    cert: '已确认认证',
    moq: '已授权起订量',
    price: '已授权单价',
    discount: '已授权折扣',
    scope: '仅适用于',
  },
  es: {
    lead: 'Plazo autorizado',
    stock: 'Cantidad disponible autorizada',
    cert: 'Certificación confirmada',
    moq: 'Pedido mínimo autorizado',
    price: 'Precio unitario autorizado',
    discount: 'Descuento autorizado',
    scope: 'Aplicable únicamente a',
  },
  pt: {
    lead: 'Prazo autorizado',
    stock: 'Quantidade disponível autorizada',
    cert: 'Certificação confirmada',
    moq: 'Pedido mínimo autorizado',
    price: 'Preço unitário autorizado',
    discount: 'Desconto autorizado',
    scope: 'Aplicável apenas a',
  },
  fr: {
    lead: 'Délai autorisé',
    stock: 'Quantité disponible autorisée',
    cert: 'Certification confirmée',
    moq: 'Commande minimale autorisée',
    price: 'Prix unitaire autorisé',
    discount: 'Remise autorisée',
    scope: 'Applicable uniquement à',
  },
  de: {
    lead: 'Genehmigte Lieferzeit',
    stock: 'Bestätigte verfügbare Menge',
    cert: 'Bestätigte Zertifizierung',
    moq: 'Genehmigte Mindestbestellung',
    price: 'Genehmigter Stückpreis',
    discount: 'Genehmigter Rabatt',
    scope: 'Gilt ausschließlich für',
  },
  ru: {
    lead: 'Согласованный срок',
    stock: 'Подтверждённое количество',
    cert: 'Подтверждённая сертификация',
    moq: 'Минимальный заказ',
    price: 'Согласованная цена за единицу',
    discount: 'Согласованная скидка',
    scope: 'Применяется только к',
  },
  ar: {
    lead: 'مدة التسليم المعتمدة',
    stock: 'الكمية المتاحة المعتمدة',
    cert: 'الشهادة المؤكدة',
    moq: 'الحد الأدنى المعتمد',
    price: 'سعر الوحدة المعتمد',
    discount: 'الخصم المعتمد',
    scope: 'ينطبق فقط على',
  },
  ja: {
    lead: '承認済み納期',
    stock: '確認済み供給数量',
    cert: '確認済み認証',
    moq: '承認済み最小注文数',
    price: '承認済み単価',
    discount: '承認済み割引',
    scope: '適用条件',
  },
  ko: {
    lead: '승인된 납기',
    stock: '확인된 공급 수량',
    cert: '확인된 인증',
    moq: '승인된 최소 주문량',
    price: '승인된 단가',
    discount: '승인된 할인',
    scope: '적용 조건',
  },
};

function sentenceOf(
  rule: BusinessAuthorization,
  model: string,
  quantity: number | undefined,
  language: string,
): string {
  const words = inLanguage<typeof labels.en>(labels, language);
  const { unit, quantityMin: least, quantityMax: most } = rule;
  const price = `${words.price}: ${rule.currency} ${rule.unitPrice}/${unit}`;
  const statements = {
    price,
    discount: `${words.discount}: ${rule.discountPercent}%; ${price}`,
    leadTime: `${words.lead}: ${rule.leadDays} ${language === 'zh-CN' ? '天' : 'days'}`,
    stock: `${words.stock}: ${rule.stockQuantity} ${unit}`,
    certification: `${words.cert}: ${rule.certification}`,
    moq: `${words.moq}: ${least} ${unit}`,
  };
  const range = quantity ?? (least === most ? least : `${least}–${most}`);
  const terms = [
    model,
    `${words.scope}: ${range} ${unit}`,
    rule.incoterm ?? '',
    `${rule.validFrom}–${rule.validUntil}`,
    ...(rule.quoteNumber ? [rule.quoteNumber] : []),
  ];
  return `${statements[rule.kind]}. ${terms.join('; ')}.`;
}
