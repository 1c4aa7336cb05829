// Kept for callers outside. Trade terms that the program shows stand in the knowledge base: a new one is added there, as a seed.

import { literal } from '../text.ts';

/** A trade term as buyers write it, with what a salesperson should know of it. */
export interface GlossaryEntry {
  term: string;
  fullName: string;
  zh: string;
  explain: string;
  tip: string;
  /** Other spellings. */
  aliases?: string[];
}

const entry = (
  term: string,
  fullName: string,
  zh: string,
  explain: string,
  tip: string,
  aliases?: string[],
): GlossaryEntry => ({ term, fullName, zh, explain, tip, ...(aliases && { aliases }) });

export const glossary: readonly GlossaryEntry[] = [
  entry(
    'FOB',
    'Free On Board',
    '船上交货',
    '卖方把货装上买方指定的船，之前的费用和风险由卖方承担，之后归买方。',
    '报价时写明装运港，并确认港杂费由谁付。',
  ),
  entry(
    'CIF',
    'Cost, Insurance and Freight',
    '成本、保险费加运费',
    '卖方付到目的港的运费和保险费，货装上船后风险归买方。',
    '海运费变动快，报价要写有效期。',
  ),
  entry(
    'CFR',
    'Cost and Freight',
    '成本加运费',
    '卖方付到目的港的运费，保险由买方自己买，货装上船后风险归买方。',
    '提醒客户自己投保，避免出险后扯皮。',
  ),
  entry(
    'EXW',
    'Ex Works',
    '工厂交货',
    '买方到工厂提货，之后的运输、报关和风险都由买方承担。',
    '先问客户有没有货代，没有出口报关能力的客户更适合 FOB。',
  ),
  entry(
    'DDP',
    'Delivered Duty Paid',
    '完税后交货',
    '卖方把货送到买方指定地点，并付清目的国的关税和税费。',
    '税率和清关条件没查清之前不要报价。',
  ),
  entry(
    'MOQ',
    'Minimum Order Quantity',
    '最小起订量',
    '一次下单至少要买的数量，由卖方规定。',
    '客户嫌多时，可以用样品单或阶梯价过渡。',
  ),
  entry(
    'T/T',
    'Telegraphic Transfer',
    '电汇',
    '买方通过银行把货款直接汇给卖方，常见的是先付定金、发货前付尾款。',
    '收到款再排产，见水单不等于到账。',
  ),
  entry(
    'L/C',
    'Letter of Credit',
    '信用证',
    '买方银行承诺，只要卖方交来的单据完全相符就付款。',
    '收到信用证先逐条核对，做不到的条款马上要求修改。',
  ),
  entry(
    'D/P',
    'Documents against Payment',
    '付款交单',
    '买方在银行付清货款后才能拿到提货单据。',
    '客户可能不去付款赎单，新客户要先收定金。',
  ),
  entry(
    'PI',
    'Proforma Invoice',
    '形式发票',
    '正式发货前给买方的发票，写明货物、价格和付款方式，供买方确认和付款。',
    '客户确认形式发票后再收定金。',
  ),
  entry(
    'CI',
    'Commercial Invoice',
    '商业发票',
    '发货时开出的正式发票，海关按它征税，银行按它结算。',
    '品名、数量和金额要和装箱单、提单一致。',
  ),
  entry(
    'PL',
    'Packing List',
    '装箱单',
    '写明每箱装了什么、件数、重量和体积的清单。',
    '毛重和体积用实际量出的数，不要用估算。',
  ),
  entry(
    'B/L',
    'Bill of Lading',
    '提单',
    '船公司收到货后签发的单据，谁持有正本谁就能提货。',
    '尾款没到账前不要放正本提单，也不要电放。',
  ),
  entry(
    'CO',
    'Certificate of Origin',
    '原产地证',
    '证明货物产自哪个国家的文件，买方清关或减免关税时要用。',
    '下单时就问清要哪一种，发货后补办更麻烦。',
  ),
  entry(
    'HS Code',
    'Harmonized System Code',
    '海关编码',
    '国际通用的商品分类编码，决定关税税率和监管条件。',
    '前六位各国通用，后几位以目的国海关为准。',
  ),
  entry(
    '样品费',
    'Sample fee',
    '样品费',
    '客户为样品付的费用，有时在正式下单后退还。',
    '提前说明运费由谁付、下单后是否退还。',
  ),
  entry(
    '验货',
    'Pre-shipment inspection',
    '验货',
    '发货前由客户或第三方检查数量、质量和包装。',
    '留出返工时间，验货通过后再订舱。',
  ),
  entry(
    'OEM',
    'Original Equipment Manufacturing',
    '贴牌代工',
    '工厂按客户的设计和品牌生产。',
    '先要到商标授权，模具归谁也要写进合同。',
  ),
  entry(
    'ODM',
    'Original Design Manufacturing',
    '设计代工',
    '工厂自己设计产品，客户贴上自己的品牌销售。',
    '说清哪些改动收费，独家销售要约定数量。',
  ),
  entry(
    'LCL/FCL',
    'Less than Container Load / Full Container Load',
    '拼箱 / 整箱',
    '货少时和别人的货拼一个集装箱，货多时独用一整箱。',
    '货量超过大约 15 立方米时，把两种价格都算一遍。',
    ['LCL', 'FCL'],
  ),
];

const spellingsOf = ({ term, aliases = [] }: GlossaryEntry) => [term, ...aliases];

/** Chinese has no blanks between words, so only Latin letters and digits beside a term make it another word. */
const matchers = glossary.map((item) => {
  const spellings = spellingsOf(item).map((spelling) => spelling.split(/\s+/).map(literal).join('\\s+'));
  return { item, pattern: new RegExp(`(?<![A-Za-z0-9_])(?:${spellings.join('|')})(?![A-Za-z0-9_])`, 'i') };
});

/** The terms that a text mentions. */
export function findGlossaryTerms(text: string): GlossaryEntry[] {
  return matchers.filter(({ pattern }) => pattern.test(text)).map(({ item }) => item);
}

/** All terms for an empty query. */
export function searchGlossary(query: string): GlossaryEntry[] {
  const searched = query.trim().toLowerCase();
  return glossary.filter((item) =>
    [...spellingsOf(item), item.zh, item.fullName].some((text) => text.toLowerCase().includes(searched)),
  );
}
