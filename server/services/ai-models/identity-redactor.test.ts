import { expect, test } from 'vitest';
import { identityRedactor } from './identity-redactor.ts';

test.each([
  [['+8613800000000'], 'Call +86 138 0000 0000 or 86-138-0000-0000', 'Call 客户 or 客户'],
  [['+8613800000000'], '0086 138‑0000‑0000, （86）13800000000', '客户, （客户'],
  [['+8613800000000'], '13800000000, Tel: 13800000000', '13800000000, Tel: 客户'],
  [
    ['Blue Harbor'],
    'Blue Harbor, a blue bag, 请Harbor确认, Harbors',
    '客户, a 客户 bag, 请客户确认, Harbors',
  ],
  [['M', 'US', '王明'], 'MOQ 5, USD 5, us, 你好王明先生', 'MOQ 5, USD 5, 客户, 你好客户先生'],
  [['Maria A100', '+86 138 0000 0000'], 'Maria: 138 pcs of A100', '客户: 138 pcs of A100'],
  [['a+b(c'], 'Ask a+b(c now', 'Ask 客户 now'],
  [
    [],
    'WhatsApp +49 170 1234567\n500 pcs, 10 000+ 500 pcs, 6205-2RS',
    'WhatsApp 客户\n500 pcs, 10 000+ 500 pcs, 6205-2RS',
  ],
  [[], 'Tel 13800000000\n500 pcs, +0.05 -0.05 1200 mm', 'Tel 客户\n500 pcs, +0.05 -0.05 1200 mm'],
  [[], 'Mobile 1000-5000 pcs, +49 170 1234567 - 500 pcs', 'Mobile 1000-5000 pcs, 客户 - 500 pcs'],
  [[null, ''], 'x.y@mail.example.com, 4915112345678:2@s.whatsapp.net', '客户, 客户'],
])('of %j nothing is left in "%s"', (identities, text, hidden) => {
  expect(identityRedactor(identities, 'parts')(text)).toBe(hidden);
});

test.each([
  [['May Green', 'US'], 'You may take green in the US, May Green', 'You may take green in the 客户, 客户'],
  [['นก'], 'นก รับประกันกี่ปี ❤️นก', '客户 รับประกันกี่ปี ❤️客户'],
  [['Best Price'], 'Best Price here: what is your best price?', '客户 here: what is your best price?'],
  [['+49 (30) 1234567', null, ''], 'Is it still 0049 30 1234567?', 'Is it still 客户?'],
])('of %j only whole names are hidden in: "%s"', (identities, text, hidden) => {
  expect(identityRedactor(identities, 'whole')(text)).toBe(hidden);
});
