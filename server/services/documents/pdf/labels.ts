import type { DocumentLanguage, DocumentType } from '../../../../shared/documents/document-types.ts';

/** English, and the Chinese that stands beside it on a Chinese document. */
export type Label = readonly [english: string, chinese: string];

export const label = ([english, chinese]: Label, language: DocumentLanguage): string =>
  language === 'zh' ? `${english} ${chinese}` : english;

/** Columns are narrow: here the Chinese stands below. */
export const columnLabel = ([english, chinese]: Label, language: DocumentLanguage): string =>
  language === 'zh' ? `${english}\n${chinese}` : english;

/** One heading for several fields. */
export function joinedLabel(labels: readonly Label[], language: DocumentLanguage): string {
  const joined = (index: 0 | 1) => labels.map((each) => each[index]).join(' / ');
  return label([joined(0), joined(1)], language);
}

export const titles: Record<DocumentType, Label> = {
  QUOTATION: ['QUOTATION', '报价单'],
  PI: ['PROFORMA INVOICE', '形式发票'],
  PL: ['PACKING LIST', '装箱单'],
  CONTRACT: ['SALES CONTRACT', '销售合同'],
};

export const labels = {
  expired: ['EXPIRED — HISTORICAL REFERENCE ONLY', '已过期，仅供历史核对'],
  documentNumber: ['DOCUMENT NO.', '单据号'],
  date: ['DATE', '日期'],

  seller: ['SELLER / SHIPPER', '卖方'],
  buyer: ['BUYER / CONSIGNEE', '买方'],
  buyerReference: ["Buyer's Ref:", '客户参考号：'],
  unnamedSeller: ['Seller name to be confirmed', '公司名待补'],

  lineNumber: ['NO.', '序号'],
  model: ['MODEL', '型号'],
  description: ['DESCRIPTION / SPECIFICATION', '品名 / 规格'],
  modelAndDescription: ['MODEL / DESCRIPTION', '型号 / 品名与规格'],
  hsCode: ['HS Code', '海关编码'],
  quantity: ['QTY', '数量'],
  unit: ['UNIT', '单位'],
  unitPrice: ['UNIT PRICE', '单价'],
  amount: ['AMOUNT', '金额'],
  packing: ['QUANTITY / PACKING', '数量 / 包装'],
  weight: ['WEIGHT (KG)', '重量（千克）'],
  volume: ['VOLUME (CBM)', '体积（立方米）'],
  perCarton: ['QTY/CTN', '每箱'],
  cartons: ['CARTONS', '箱数'],
  netWeight: ['N.W.', '净重'],
  grossWeight: ['G.W.', '毛重'],
  cartonVolume: ['CBM/CTN', '每箱'],
  totalVolume: ['TOTAL CBM', '总体积'],
  totalCartons: ['TOTAL CARTONS', '总箱数'],
  total: ['TOTAL', '合计'],

  amountInWords: ['AMOUNT IN WORDS', '金额大写'],
  quantityPricing: ['QUANTITY PRICING', '数量阶梯价'],
  saving: ['SAVING', '优惠'],
  toBeConfirmed: ['TO BE CONFIRMED', '待补信息'],

  incoterms: ['INCOTERMS 2020', '贸易术语'],
  payment: ['PAYMENT TERMS', '付款方式'],
  shipment: ['SHIPMENT', '装运安排'],
  marks: ['SHIPPING MARKS', '唛头'],
  loadingPort: ['PORT OF LOADING', '起运港'],
  factory: ['EXW NAMED PLACE', '工厂交货地点'],
  destination: ['DELIVERY DESTINATION', '交付地点 / 目的港'],
  origin: ['COUNTRY OF ORIGIN', '原产地'],
  leadTime: ['LEAD TIME', '交货期'],
  validUntil: ['VALID UNTIL', '有效期'],
  bankName: ['BANK NAME', '银行'],
  bankAccount: ['ACCOUNT NO.', '账号'],
  swift: ['SWIFT', '银行代码'],

  shippingTerms: ['SHIPPING TERMS', '装运条款'],
  settlement: ['SETTLEMENT ARRANGEMENTS', '收款安排'],
  dispute: ['DISPUTE RESOLUTION', '争议解决'],
  sellerStamp: ["SELLER'S STAMP", '卖方盖章'],
  buyerStamp: ["BUYER'S STAMP", '买方盖章'],
  sellerSignature: ['SELLER SIGNATURE', '卖方签字'],
  buyerSignature: ['BUYER SIGNATURE', '买方签字'],
  freight: ['FREIGHT', '运费说明'],
} satisfies Record<string, Label>;

export const footnotes: Record<DocumentLanguage, string> = {
  en: 'Please refer to the agreed specifications and terms in this document.',
  zh: '请以本单据双方确认的规格及条款为准。',
  es: 'Consulte las especificaciones y condiciones acordadas en este documento.',
  fr: 'Veuillez vous référer aux spécifications et conditions convenues dans ce document.',
  de: 'Es gelten die in diesem Dokument vereinbarten Spezifikationen und Bedingungen.',
  pt: 'Consulte as especificações e condições acordadas neste documento.',
  ru: 'Руководствуйтесь согласованными спецификациями и условиями этого документа.',
  vi: 'Vui lòng tham khảo thông số và điều khoản đã thống nhất trong tài liệu này.',
  tr: 'Bu belgedeki mutabık kalınan özellikleri ve koşulları esas alınız.',
};
