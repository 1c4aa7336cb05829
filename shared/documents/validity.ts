import { calendarDay } from '../calendar-day.ts';
import type { ListedDocument } from './document-types.ts';

// How long a quotation holds. One that has expired stays readable, but nothing new is made or sent from it.

const DAY_MS = 86_400_000;

/** The day that documents and AI reception count by: that of the business, not that of the machine. */
export function documentDay(instant: Date | string = new Date(), zone = 'Asia/Shanghai'): string {
  return calendarDay(instant, zone);
}

export interface DocumentValidity {
  /** 0 on the last day. */
  days: number;
  expired: boolean;
  expiring: boolean;
}

type Dated = { payload: Pick<ListedDocument['payload'], 'validUntil'> };
type DatedDocument = Dated & Pick<ListedDocument, 'type'>;

export function documentValidity({ payload }: Dated, today = documentDay()): DocumentValidity {
  const days = Math.round((Date.parse(payload.validUntil) - Date.parse(today)) / DAY_MS);
  return { days, expired: days < 0, expiring: days >= 0 && days <= 3 };
}

/** Invoices, packing lists and contracts never expire. */
export function isExpiredQuotation(document: DatedDocument, today = documentDay()): boolean {
  return document.type === 'QUOTATION' && documentValidity(document, today).expired;
}

/** Whether a customer holds a quotation that no longer counts. */
export function expiredSentQuote(
  document: DatedDocument & Pick<ListedDocument, 'status' | 'deletedAt'>,
  today: string,
): boolean {
  return !document.deletedAt && document.status === 'sent' && isExpiredQuotation(document, today);
}

/** Why nothing may be made or sent from it; empty when it may. */
export function quotationExpiryMessage(document: DatedDocument, today = documentDay()): string {
  return isExpiredQuotation(document, today)
    ? `此报价已于 ${document.payload.validUntil} 过期，请先续报再出单`
    : '';
}
