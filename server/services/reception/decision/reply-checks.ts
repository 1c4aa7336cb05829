import { draftSafeText, receptionSafeText } from '../../ai-models/text-safety.ts';
import { moneyClaims } from '../../commercial-claims/amounts.ts';
import { ungroundedCommercialClaim } from '../../commercial-claims/evidence-check.ts';
import type { ReceptionAuthorizationResult } from './authorized-answers.ts';
import type { ReceptionContext, ReceptionProductView } from './context.ts';
import type { ReceptionDecision } from './model-decision.ts';

// A model's reply is sent as it is or not at all: one doubt, and the customer gets the acknowledgement.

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
  if (readsAttachment.test(reply)) return '无法核实对客户附件内容的描述';
  if (claimsAttachment.test(reply) || (!imageProductId && claimsSending.test(reply))) {
    return '回复声称发送了不存在的附件';
  }
  const prohibited = context.redLines.crossedBy(reply);
  if (prohibited) return `回复含禁答项「${prohibited}」`;
  if (reply && !draftSafeText(reply)) return '回复包含内部业务信息';
  if ('reason' in authorized) return authorized.reason;
  if (!authorized.text && saysTooMuch(reply, context)) return '回复包含未获授权的价格或商业承诺';
  if (asWritten(reply) !== asWritten(receptionSafeText(reply))) return '回复含有不允许外发的敏感内容';
  const known = knownSources(context);
  if (sources.some((source) => !known.has(source))) return '回复引用资料无法核对';
  if (imageProductId && !context.imageAssets.has(imageProductId)) return '所选图片不可用';
  const isKnownProduct = context.products.some(({ id }) => id === selectedProductId);
  return selectedProductId && !isKnownProduct ? '所选产品无法核对' : undefined;
}

const asWritten = (text: string) => text.replaceAll(/\s/g, '');

/** Nobody has authorized anything for this reply. */
function saysTooMuch(reply: string, { products, facts, messages }: ReceptionContext): boolean {
  if (!facts.allowQuotedPrices && moneyClaims(reply).length > 0) return true;
  const asked = messages.filter(({ direction }) => direction === 'inbound').map(({ body }) => body);
  // What is published of one product names it.
  const published = facts.publicFacts.flatMap(({ productId, content }) => {
    const product = products.find(({ id }) => id === productId);
    if (productId && !product) return [];
    return content.split('\n').map((fact) => (product ? `${product.model}: ${fact}` : fact));
  });
  return ungroundedReceptionClaim(reply, products, asked.join('\n'), [facts.companyInfo, ...published]);
}

/** Whether a reply says more than the facts do. No price is a model's to tell, and no delivery time. */
export function ungroundedReceptionClaim(
  reply: string,
  products: readonly ReceptionProductView[],
  customerText: string,
  facts: readonly string[] = [],
): boolean {
  return ungroundedCommercialClaim(reply, {
    products: products.map((product) => ({
      ...product,
      tierPrices: product.moq ? [{ quantity: product.moq, unitPrice: '' }] : [],
    })),
    quotes: [],
    today: '',
    facts,
    asked: customerText,
  });
}

function knownSources({ products, quotes, facts, businessAuthorizations }: ReceptionContext): Set<string> {
  const records = [...products, ...facts.knowledge, ...facts.publicFacts, ...businessAuthorizations];
  return new Set([
    facts.companySourceId,
    ...records.map(({ id }) => id),
    ...quotes.map(({ number }) => number),
  ]);
}
