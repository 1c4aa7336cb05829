/** The usual terms of payment. A document stores the words, never the id. */
export const paymentTerms = [
  {
    id: 'tt-30-70',
    zh: '30% 定金，余款发货前付清',
    en: '30% T/T deposit, 70% before shipment',
  },
  { id: 'tt-100', zh: '100% 预付', en: '100% T/T in advance' },
  { id: 'tt-30-70-bl', zh: '30% 定金，70% 见提单副本', en: '30% deposit, 70% against copy of B/L' },
  { id: 'lc-sight', zh: '即期信用证', en: 'L/C at sight' },
  { id: 'lc-60', zh: '60 天远期信用证', en: 'L/C 60 days' },
  { id: 'dp-sight', zh: '即期付款交单', en: 'D/P at sight' },
  { id: 'da-30', zh: '30 天承付交单', en: 'D/A 30 days' },
  { id: 'mixed', zh: '定金 + 信用证', en: 'T/T deposit + L/C for balance' },
] as const;

export type PaymentTerm = (typeof paymentTerms)[number];
export type PaymentTermId = PaymentTerm['id'];

export const defaultPaymentTermId: PaymentTermId = 'tt-30-70';

const wording = (term: PaymentTerm, language: string) => (language === 'zh' ? term.zh : term.en);

/** Words that differ from a term by as little as a blank are the user's own. */
const termOf = (payment: string) => paymentTerms.find(({ zh, en }) => payment === zh || payment === en);

export function paymentTermText(id: PaymentTermId, language: string): string {
  const term = paymentTerms.find((candidate) => candidate.id === id);
  if (!term) throw new Error(`Unknown payment term: ${id}`);
  return wording(term, language);
}

/** What a choice of terms shows for a stored text. */
export function paymentTermSelection(payment: string): PaymentTermId | 'custom' | '' {
  return payment && (termOf(payment)?.id ?? 'custom');
}

/** A usual term in the language of the document; the user's own words stay as they are. */
export function paymentForLanguage(payment: string, language: string): string {
  const term = termOf(payment);
  return term ? wording(term, language) : payment;
}
