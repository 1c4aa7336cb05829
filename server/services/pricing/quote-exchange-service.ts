import { createHash, createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { z } from 'zod';
import { type Currency, currencySchema } from '../../../shared/currencies.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import { idSchema } from '../../../shared/ids.ts';
import { type ExchangeConversion, identityRate } from '../../../shared/pricing/exchange-rate.ts';
import type { DocumentExchangeRate, ReceiptedQuote } from '../../../shared/pricing/owner-quote.ts';
import { type LandedQuoteInput, landedQuoteRequestSchema } from '../../../shared/pricing/quote-request.ts';
import type { ConversionResolver } from './quote-lookups.ts';

const MOST_CONVERSIONS = 64;

const conversionSchema = z.object({
  base: currencySchema,
  quote: currencySchema,
  rate: z.number().positive(),
  source: z.string(),
  fetchedAt: z.iso.datetime(),
  manual: z.boolean(),
  warning: z.string().nullable(),
});

const receiptSchema = z.object({
  owner: z.string(),
  productId: idSchema,
  /** The digest of what was asked. */
  request: z.string(),
  from: currencySchema,
  to: currencySchema,
  conversions: z.array(conversionSchema).max(MOST_CONVERSIONS),
});
type Receipt = z.infer<typeof receiptSchema>;

/** What a price belongs to. `from` is the currency of the product's costs. */
interface QuoteSubject {
  owner: string;
  /** Absent for a product that is not saved yet. */
  productId?: string | undefined;
  request: LandedQuoteInput;
  from: Currency;
}

/**
 * A price that was confirmed on the screen stays the document's price, though rates move: the page keeps a signed receipt
 * of the rates that were used, and a later calculation repeats them. It holds no cost and no price.
 */
export class QuoteExchangeService {
  /** Lives as long as the process. A price from before a restart has to be confirmed again. */
  readonly #key = randomBytes(32);
  readonly #now: () => number;

  constructor({ now }: { now: () => number }) {
    this.#now = now;
  }

  /** Records the conversions that a calculation asks for. `finish` gives the receipt. */
  capture(conversions: ConversionResolver, subject: QuoteSubject) {
    const { owner, productId, from } = subject;
    const request = landedQuoteRequestSchema.parse(subject.request);
    const to = request.currency;
    const records: ExchangeConversion[] = [];
    const resolver: ConversionResolver = {
      async conversion(base, quote) {
        const known = findPair(records, base, quote);
        if (known) return known;
        const opposite = findPair(records, quote, base);
        const record = opposite
          ? { ...opposite, base, quote, rate: 1 / opposite.rate }
          : await conversions.conversion(base, quote);
        records.push(record);
        return record;
      },
    };
    const finish = (): Pick<ReceiptedQuote, 'exchange' | 'exchangeRate' | 'exchangeToken'> => {
      const main = findPair(records, from, to);
      if (!main) throw receiptRefused();
      const facts = { owner, request: digestOf(request), from, to, conversions: records };
      const warning = records.find((record) => record.warning)?.warning ?? null;
      return {
        exchange: { ...main, warning },
        ...(from !== to && { exchangeRate: documentRate(main) }),
        ...(productId && { exchangeToken: this.#sign({ ...facts, productId }) }),
      };
    };
    return { resolver, finish };
  }

  /** Repeats the conversions of a receipt, and makes no other. Without one, money keeps its currency. */
  restore(
    token: string | undefined,
    subject: QuoteSubject,
  ): { resolver: ConversionResolver; exchangeRate?: DocumentExchangeRate } {
    const request = landedQuoteRequestSchema.parse(subject.request);
    const receipt = token ? this.#read(token) : undefined;
    if (receipt) {
      const { owner, productId, from } = subject;
      const expected = { owner, productId, from, to: request.currency, request: digestOf(request) };
      const isMeant = Object.entries(expected).every(
        ([name, value]) => receipt[name as keyof Receipt] === value,
      );
      if (!isMeant) throw receiptRefused();
    }
    const { conversions = [] } = receipt ?? {};
    const main = findPair(conversions, subject.from, request.currency);
    const now = new Date(this.#now());
    return {
      resolver: {
        async conversion(base, quote) {
          const recorded = findPair(conversions, base, quote);
          if (recorded) return recorded;
          if (base !== quote) throw receiptRefused();
          return { ...identityRate(base, now), warning: null };
        },
      },
      ...(main && main.base !== main.quote && { exchangeRate: documentRate(main) }),
    };
  }

  #sign(receipt: Receipt): string {
    const content = Buffer.from(JSON.stringify(receipt)).toString('base64url');
    return `${content}.${this.#signatureOf(content).toString('base64url')}`;
  }

  #read(token: string): Receipt {
    const [content = '', signature = '', ...others] = token.split('.');
    const given = Buffer.from(signature, 'base64url');
    const expected = this.#signatureOf(content);
    const isOurs =
      others.length === 0 && given.length === expected.length && timingSafeEqual(given, expected);
    if (!isOurs) throw receiptRefused();
    const { data } = receiptSchema.safeParse(JSON.parse(Buffer.from(content, 'base64url').toString()));
    if (!data) throw receiptRefused();
    return data;
  }

  #signatureOf(content: string): Buffer {
    return createHmac('sha256', this.#key).update(content).digest();
  }
}

function receiptRefused(): DomainError {
  return new DomainError('QUOTE_EXCHANGE_REQUIRED', 409, '汇率记录已失效，请刷新报价并重新确认价格');
}

/** Of the request with its defaults, so that it doesn't matter which of them were sent. */
function digestOf(request: z.infer<typeof landedQuoteRequestSchema>): string {
  return createHash('sha256').update(JSON.stringify(request)).digest('hex');
}

function findPair(records: readonly ExchangeConversion[], base: Currency, quote: Currency) {
  return records.find((record) => record.base === base && record.quote === quote);
}

/** Documents tell what the customer's money is worth, and since when: the rate may be older than its price. */
function documentRate({ base, quote, rate, manual, fetchedAt }: ExchangeConversion): DocumentExchangeRate {
  return {
    from: quote,
    to: base,
    rate: 1 / rate,
    source: manual ? 'manual' : 'api',
    capturedAt: fetchedAt,
  };
}
