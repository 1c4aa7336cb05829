import { deliveryForTerm, mayNameAddress } from '../pricing/delivery-places.ts';
import type { DocumentLine, DocumentPayload } from './document-payload.ts';
import { type DocumentType, hasPrices, isFormal } from './document-types.ts';
import { isSoldAtFactory } from './printed-destination.ts';

// What a document should say and doesn't yet. Drafts print it, invoices and contracts can't be sent with it.

export interface DocumentIssue {
  key: 'seller' | 'buyer' | 'leadTime' | 'destination' | 'loadingPort' | 'payment' | 'settlement';
  message: string;
  /** The missing items in Chinese, and the same ones in English. */
  missing: string[];
  english: string[];
}

const sellerItems = [
  { field: 'name', missing: '公司名', english: 'seller company name' },
  { field: 'address', missing: '地址', english: 'seller address' },
  { field: 'contact', missing: '联系方式', english: 'seller contact' },
] as const;

const isBlank = (text: string) => !text.trim();

/** Also of a document that is still being written. */
type Checked = {
  type: DocumentType;
  lines: readonly Pick<DocumentLine, 'incoterm'>[];
  /** Nothing is asked of one who is not known yet. */
  buyer?: Pick<DocumentPayload['buyer'], 'name'> | undefined;
} & Pick<
  DocumentPayload,
  | 'seller'
  | 'leadTime'
  | 'shipment'
  | 'destination'
  | 'loadingPort'
  | 'payment'
  | 'bankName'
  | 'bankAccount'
  | 'settlementInstructions'
>;

export function documentMissingInfo(payload: Checked): DocumentIssue[] {
  const { type, seller, buyer, lines } = payload;
  const goesAbroad = lines.some(({ incoterm }) =>
    ['destinationPort', 'door'].includes(deliveryForTerm(incoterm)),
  );
  const hasBank = !isBlank(payload.bankName) && !isBlank(payload.bankAccount);
  const missingOfSeller = sellerItems.filter(({ field }) => isBlank(seller[field]));

  const issues: (DocumentIssue | false)[] = [
    missingOfSeller.length > 0 && {
      key: 'seller',
      message: '单据抬头缺公司信息',
      missing: missingOfSeller.map(({ missing }) => missing),
      english: missingOfSeller.map(({ english }) => english),
    },
    buyer !== undefined &&
      isBlank(buyer.name) && {
        key: 'buyer',
        message: '未填买方名称',
        missing: ['买方名称'],
        english: ['buyer name'],
      },
    isBlank(payload.leadTime) &&
      isBlank(payload.shipment) && {
        key: 'leadTime',
        message: '未填交期',
        missing: ['交期'],
        english: ['lead time'],
      },
    isBlank(payload.destination) &&
      (goesAbroad || isSoldAtFactory(lines)) && {
        key: 'destination',
        message: '未填目的港 / 交付地点',
        missing: ['目的港 / 交付地点'],
        english: ['destination / named place of delivery'],
      },
    isBlank(payload.loadingPort) &&
      lines.some(
        ({ incoterm }) =>
          deliveryForTerm(incoterm) === 'originPort' &&
          // Delivered at an address at home, it is that place which is named.
          !(mayNameAddress(incoterm) && !isBlank(payload.destination)),
      ) && {
        key: 'loadingPort',
        message: '未填装运港 / 起运交付地点',
        missing: ['装运港 / 起运交付地点'],
        english: ['loading port / named place of delivery'],
      },
    hasPrices(type) &&
      isBlank(payload.payment) && {
        key: 'payment',
        message: '未填付款条款',
        missing: ['付款条款'],
        english: ['payment terms'],
      },
    isFormal(type) &&
      !hasBank &&
      isBlank(payload.settlementInstructions) && {
        key: 'settlement',
        message: '未填收款安排；可填写信用证等替代结算，或明确银行资料另行提供',
        missing: ['收款安排'],
        english: ['settlement arrangements'],
      },
  ];
  return issues.filter((issue) => issue !== false);
}

/** As the document itself prints it. */
export function documentMissingText(
  payload: DocumentPayload & { type: DocumentType },
  language: string,
): string {
  const issues = documentMissingInfo(payload);
  if (issues.length === 0) return '';
  return language === 'zh'
    ? `待补信息：${issues.flatMap(({ missing }) => missing).join('、')}。`
    : `To be confirmed: ${issues.flatMap(({ english }) => english).join('; ')}.`;
}
