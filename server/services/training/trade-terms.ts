import type { WordColumn } from '../commercial-claims/trade-words/trade-words.ts';

/**
 * What customers ask about, each in the words of both languages: whoever asks for the MOQ is also shown what was
 * written about 起订量. A word written with `\b` stands alone; Chinese beside it doesn't matter. Whoever asks in another
 * language says it in the words of the column.
 */
export const tradeTermExpansions: readonly (readonly [
  trigger: RegExp,
  terms: readonly string[],
  column?: WordColumn,
])[] = [
  [/\bmoq\b|minimum\s+order|起订|最小订|最小量/, ['moq', 'minimum order', '起订量', '最小起订'], 'minimum'],
  [/lead\s?time|货期|交期|生产周期/, ['lead time', 'delivery time', '交期', '货期', '生产周期'], 'delivery'],
  [
    /\b(?:price|pricing|how much|costs?|rates?|quoting)\b|\b(?:quote|quotation)|报价|价格|多少钱|单价|价钱|价目/,
    ['price', 'quotation', 'quote', '报价', '价格'],
    'price',
  ],
  [/\bsamples?\b|样品|打样/, ['sample', '样品', '打样'], 'sample'],
  [/catalog|brochure|leaflet|目录|画册|彩页/, ['catalog', 'brochure', '目录', '画册']],
  [/shipping|freight|运费|海运|空运/, ['shipping', 'freight', '运费', '海运', '空运']],
  [/payment|deposit|付款|支付|账期|定金/, ['payment', 'deposit', '付款', '定金', '账期'], 'payment'],
  [/discount|cheaper|折扣|便宜|优惠/, ['discount', '折扣', '优惠', '便宜'], 'discount'],
  [/certificat|\bce\b|rohs|认证|证书/, ['certificate', 'certification', '认证', '证书'], 'certificate'],
  [/warrant|质保|保修|担保/, ['warranty', '质保', '保修'], 'warranty'],
  [/customs|清关|报关|关税/, ['customs', '报关', '清关']],
  [/packag|packing|包装|装箱|纸箱/, ['packing', 'package', '包装', '装箱']],
  [/\border\b|orders\b|订单|下单/, ['order', 'orders', '订单', '下单']],
  [/deliver|发货|到货|送达/, ['delivery', '发货', '到货']],
  [/after.?sales|售后|维保/, ['after-sales', '售后']],
  [/\b(?:agent|distributor)\b|代理|经销商/, ['agent', 'distributor', '代理', '经销商']],
  [/\b(?:oem|odm)\b|贴牌|代工|定制/, ['oem', 'odm', '贴牌', '代工', '定制']],
  [/material|材质|材料|用什么料/, ['material', '材质', '材料']],
  [/\bsize\b|尺寸|多大/, ['size', '尺寸']],
  [/colou?r|颜色/, ['color', '颜色']],
  [
    /factory|manufacturer|supplier|工厂|厂家|供应商|生产商/,
    ['factory', 'manufacturer', 'supplier', '工厂', '厂家', '供应商'],
  ],
  [/\bquote\b|quotation|报价单/, ['quote', 'quotation', '报价单']],
];

/** Words that say little about what is asked, Chinese ones as the pairs of characters that texts are cut into. */
export const stopTerms: ReadonlySet<string> = new Set(
  `please kindly thanks thank hello dear sir madam the and for with your yours you our ours we what whats how much
   are is was were can could would will this that these those have has had from about into best good great ok okay
   yes not any some send gave give tell let know need want looking look get got make made just now then there here
   also me my mine it its be been do does did if or per
   多少 是多 什么 怎么 么样 可以 你们 我们 他们 这个 那个 哪个 请问 一下 是否 有没 没有 就是 还是 如果 大概 左右 需要 想要
   一个 一些 的话`.split(/\s+/),
);
