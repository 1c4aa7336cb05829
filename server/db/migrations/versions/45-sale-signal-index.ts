import type { SchemaVersion } from '../schema-version.ts';

/** The words that tell how far a sale has come, or that a machine writes. */
const tellingTexts = [
  'verification code|one.time password|security code|do not share this code|验证码|校验码|系统通知',
  '(?:discount|counter[ -]?offer|negotiate|negotiation|best price)|折扣|还价|议价|再便宜|价格能否',
  'samples?|样品|试样',
  '(?:quote|quotation|price|cost)|报价|价格|多少钱',
  '(?:quote|quotation|price)|报价|单价|价格',
  '(?:(?:usd|eur|gbp)|[$€£])\\s*\\d',
].join('|');

/** The overview of customers looks for few messages among all. */
export const saleSignalIndex: SchemaVersion = {
  version: 45,
  name: 'sale_signal_index',
  async apply(transaction) {
    // MySQL has no index for a part of the rows, and reads them all.
    if (transaction.kind === 'mysql') return;
    await transaction.exec(
      `CREATE INDEX IF NOT EXISTS messages_sale_signal_idx ON messages (account_id)
       WHERE LOWER(body) COLLATE "C" ~ '${tellingTexts}'`,
    );
  },
};
