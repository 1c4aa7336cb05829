import type { Product } from '../products/product.ts';
import type { DocumentPayload } from './document-payload.ts';

// What a trade document is called, and the record that server and page share.

export const documentTypes = ['QUOTATION', 'PI', 'PL', 'CONTRACT'] as const;
export type DocumentType = (typeof documentTypes)[number];

export const documentTypeNames: Record<DocumentType, string> = {
  QUOTATION: '报价单',
  PI: '形式发票',
  PL: '装箱单',
  CONTRACT: '销售合同',
};

/**
 * What a document of each type says, for its files, forms and checks. Without prices it lists cartons. A formal one asks for the
 * money, and leaves only when nothing is missing.
 */
const contents: Record<DocumentType, { prices: boolean; exchangeRate: boolean; formal: boolean }> = {
  QUOTATION: { prices: true, exchangeRate: true, formal: false },
  PI: { prices: true, exchangeRate: true, formal: true },
  PL: { prices: false, exchangeRate: false, formal: false },
  CONTRACT: { prices: true, exchangeRate: false, formal: true },
};
export const hasPrices = (type: DocumentType): boolean => contents[type].prices;
export const hasExchangeRate = (type: DocumentType): boolean => contents[type].exchangeRate;
export const isFormal = (type: DocumentType): boolean => contents[type].formal;

/** What a document can be made from; quotations are made from products. */
export const conversionSources = {
  PI: ['QUOTATION'],
  PL: ['QUOTATION', 'PI'],
  CONTRACT: ['PI'],
} satisfies Partial<Record<DocumentType, readonly DocumentType[]>>;
export type ConvertedType = keyof typeof conversionSources;

export function isConvertible(from: DocumentType, to: ConvertedType): boolean {
  return (conversionSources[to] as readonly DocumentType[]).includes(from);
}

export const documentLanguages = ['en', 'zh', 'es', 'fr', 'de', 'pt', 'ru', 'vi', 'tr'] as const;
export type DocumentLanguage = (typeof documentLanguages)[number];

export const documentLanguageNames: Record<DocumentLanguage, string> = {
  en: '英语',
  zh: '中文',
  es: '西班牙语',
  fr: '法语',
  de: '德语',
  pt: '葡萄牙语',
  ru: '俄语',
  vi: '越南语',
  tr: '土耳其语',
};

/** `uncertain` may have reached the customer: only a receipt or a person's look into the chat ends it. */
export type DocumentStatus = 'draft' | 'sending' | 'sent' | 'uncertain' | 'failed' | 'void';

/** A document as its owner gets it. What its prices rest on stays on the server. */
export interface TradeDocument {
  id: string;
  type: DocumentType;
  number: string;
  /** Counts within its family, from 1. */
  revision: number;
  /** The first document of its family, which may be itself. */
  rootId: string;
  /** What it was revised, copied or converted from. */
  parentId: string | null;
  /** The quotation that the sale began with: a quotation names itself. */
  quoteId: string;
  contactId: string;
  conversationId: string;
  /** The account that the conversation runs on. */
  accountId: string;
  status: DocumentStatus;
  /** The chat message that carried it. */
  messageId: string | null;
  createdAt: string;
  /** Only when it is known that the last attempt never left. */
  canRetry: boolean;
  sendAttempt?: { id: string; startedAt: string };
  deletedAt: string | null;
  /** Empty when unknown. */
  createdBy: string;
  payload: DocumentPayload;
}

/** A document as lists show it, in a fiftieth of its length. */
export type ListedDocument = Omit<
  TradeDocument,
  'accountId' | 'canRetry' | 'sendAttempt' | 'createdBy' | 'payload'
> & {
  payload: Pick<
    DocumentPayload,
    'currency' | 'total' | 'issueDate' | 'validUntil' | 'totalCartons' | 'totalCbm'
  > & {
    buyer: Pick<DocumentPayload['buyer'], 'name'>;
    lines: Pick<DocumentPayload['lines'][number], 'incoterm'>[];
  };
};

/** Quotations that customers can't accept any more, or soon, each in its last revision. */
export interface DueQuotations {
  count: number;
  /** Another one whenever others are due, or until another day. */
  key: string;
  /** The newest. */
  first: { id: string; number: string; validUntil: string } | null;
}

/** Which documents are listed; without `deleted`, those that are not. The days are those printed on them. */
export interface DocumentFilter {
  type?: DocumentType;
  contactId?: string;
  conversationId?: string;
  rootId?: string;
  from?: string;
  to?: string;
  deleted?: boolean;
  /** Those alone that customers hold and can't accept any more. */
  expired?: true;
}

/** A product as it can be chosen for a line: nothing of what it costs. */
export type DocumentProduct = Pick<
  Product,
  | 'id'
  | 'model'
  | 'name'
  | 'specifications'
  | 'unit'
  | 'cartonQty'
  | 'cbm'
  | 'cartonWeight'
  | 'default_origin'
>;
