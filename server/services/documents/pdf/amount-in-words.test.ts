import { expect, test } from 'vitest';
import type { Currency } from '../../../../shared/currencies.ts';
import { amountInWords } from './amount-in-words.ts';

test.each<[number, Currency, string, string]>([
  [1250.5, 'USD', 'en', 'USD ONE THOUSAND TWO HUNDRED FIFTY AND 50/100 ONLY'],
  [2019.99, 'USD', 'fr', 'USD TWO THOUSAND NINETEEN AND 99/100 ONLY'],
  [0.05, 'USD', 'en', 'USD ZERO AND 05/100 ONLY'],
  [1_000_000.6, 'JPY', 'en', 'JPY ONE MILLION ONE ONLY'],
  [342_021, 'EUR', 'de', 'EUR THREE HUNDRED FORTY-TWO THOUSAND TWENTY-ONE ONLY'],
  [1e12, 'USD', 'en', 'USD ONE TRILLION ONLY'],
  [1250.5, 'CNY', 'zh', 'CNY 壹仟贰佰伍拾元伍角'],
  [10.05, 'CNY', 'zh', 'CNY 壹拾元零伍分'],
  [1001, 'CNY', 'zh', 'CNY 壹仟零壹元整'],
  [100_005, 'CNY', 'zh', 'CNY 壹拾万零伍元整'],
  [100_500, 'CNY', 'zh', 'CNY 壹拾万零伍佰元整'],
  [105_000, 'CNY', 'zh', 'CNY 壹拾万伍仟元整'],
  [100_000_010, 'CNY', 'zh', 'CNY 壹亿零壹拾元整'],
  [20_000_000, 'USD', 'zh', 'USD 贰仟万元整'],
  [0.4, 'CNY', 'zh', 'CNY 零元肆角'],
  [0, 'JPY', 'zh', 'JPY 零元整'],
  [1e12, 'CNY', 'zh', 'CNY 壹万亿元整'],
])('%d %s in %s', (amount, currency, language, words) => {
  expect(amountInWords(amount, currency, language)).toBe(words);
});
