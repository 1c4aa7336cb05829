import { englishWord } from '../commercial-claims/trade-words/patterns.ts';
import type { ReceptionContext } from './decision/context.ts';
import type { ReceptionDecision } from './decision/model-decision.ts';

const pictureWord = new RegExp(`图片|照片|${englishWord('photos?|pictures?|images?')}`, 'iu');
const ordinal = new RegExp(`第.+款|${englishWord('first|second|third|1st|2nd|3rd')}`, 'iu');
const notNow = new RegExp(
  `图册|不要|不是|不想|别发|${englishWord("catalog(?:ue)?|brochure|not|don['’]t")}`,
  'iu',
);

/** Whoever asks for the picture of a certain product gets it, without a model being asked. */
export function productPictureDecision(
  { messages, products, facts, imageAssets, language }: ReceptionContext,
  testMark: string,
): ReceptionDecision | undefined {
  const product = products.find(({ id }) => id === facts.referencedProductId && imageAssets.has(id));
  const said = messages.filter(({ direction }) => direction === 'inbound').map(({ body }) => body);
  const latest = said.at(-1) ?? '';
  const asks =
    pictureWord.test(latest) || (ordinal.test(latest) && pictureWord.test(said.slice(-3).join(' ')));
  if (!product || !asks || notNow.test(latest)) return undefined;
  const specifications = language === 'zh-CN' ? '' : product.specifications.slice(0, 180).trim();
  return {
    action: 'reply',
    reply: `${testMark}${product.model} · ${specifications || product.name}`,
    summary: `客户希望查看 ${product.model}，已发送产品库主图，继续确认采购需求。`,
    reason: '按已确认型号提供产品主图',
    sources: [product.id],
    imageProductId: product.id,
    selectedProductId: product.id,
    needsHuman: false,
  };
}
