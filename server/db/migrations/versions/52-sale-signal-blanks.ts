import type { SchemaVersion } from '../schema-version.ts';

/** As in version 45, but for what may stand between a currency and its figures: to PostgreSQL `\s` is no hard blank. */
export const tellingTexts = [
  'verification code|one.time password|security code|do not share this code|验证码|校验码|系统通知',
  '(?:discount|counter[ -]?offer|negotiate|negotiation|best price)|折扣|还价|议价|再便宜|价格能否',
  'samples?|样品|试样',
  '(?:quote|quotation|price|cost)|报价|价格|多少钱',
  '(?:quote|quotation|price)|报价|单价|价格',
  '(?:(?:usd|eur|gbp)|[$€£])[^a-z0-9]*\\d',
].join('|');

export const saleSignalBlanks: SchemaVersion = {
  version: 52,
  name: 'sale_signal_blanks',
  async apply(transaction) {
    if (transaction.kind === 'mysql') return;
    await transaction.exec(
      `DROP INDEX IF EXISTS messages_sale_signal_idx;
       CREATE INDEX messages_sale_signal_idx ON messages (account_id)
       WHERE LOWER(body) COLLATE "C" ~ '${tellingTexts}'`,
    );
  },
};
