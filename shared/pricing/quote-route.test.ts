import { expect, test } from 'vitest';
import { customerRebateTerms } from './customer-rebate.ts';
import { type LandedQuoteInput, landedQuoteRequestSchema } from './quote-request.ts';
import { quoteRouteIssue } from './quote-route.ts';

const lane = { originPort: 'Shanghai', destinationPort: 'Hamburg' };
const confirmed = { ...lane, deliveryDestination: 'Berlin' };
const changed = '单据目的地与运费核算地址不一致，请重新核算';
const otherPort = '单据装运港与计费航线不一致，请重新核算';
const unconfirmed = '客户地址对应的海运航线尚未确认，请核对目的港及费用后确认此航线用于当前客户地址';

test.each<[Partial<LandedQuoteInput>, string, string, string | undefined]>([
  [{ incoterm: 'CIF', ocean: lane }, '', 'shanghai ', undefined],
  [{ incoterm: 'CIF', ocean: lane }, '', 'Ningbo', otherPort],
  [{ incoterm: 'CIF', ocean: lane }, 'Rotterdam', '', '单据目的港与计费航线不一致，请重新核算'],
  [{ incoterm: 'CIF', ocean: {} }, '', '', '请重新选择并确认海运起运港和目的港'],
  [{ incoterm: 'FOB', ocean: {} }, '', 'Ningbo', undefined],
  [{ incoterm: 'FOB', freight: { destination: 'Ningbo' } }, 'Shanghai', '', changed],
  [{ incoterm: 'EXW', freight: { destination: 'Ningbo' } }, 'Shanghai', '', undefined],
  [{ incoterm: 'DAP', ocean: confirmed, freight: { destination: 'berlin' } }, 'Berlin', '', undefined],
  [{ incoterm: 'DAP', ocean: confirmed }, 'Berlin', '', unconfirmed],
  [{ incoterm: 'DAP', ocean: lane, freight: { destination: 'Berlin' } }, 'Berlin', '', unconfirmed],
  [{ incoterm: 'DAP', ocean: confirmed, freight: { destination: 'Berlin' } }, '', '', unconfirmed],
])('%j to "%s" from "%s"', (request, destination, loadingPort, issue) => {
  const full = landedQuoteRequestSchema.parse({ qty: 1, ...request });
  expect(quoteRouteIssue(full, destination, loadingPort)).toBe(issue);
});

test('only a rebate that was promised comes into the terms', () => {
  const customerRebate = {
    confirmed: true,
    period: '2026',
    basis: 'paid orders',
    settlement: 'credit note',
  } as const;
  const reserved = { annualQty: 5000, rebatePercent: 3 };
  expect(customerRebateTerms(reserved, 'pcs')).toBe('');
  expect(customerRebateTerms({ ...reserved, customerRebate }, 'pcs')).toBe(
    'Rebate: 5000 pcs accumulated; 3%.\nPeriod: 2026\nBasis: paid orders\nSettlement: credit note',
  );
  expect(() => customerRebateTerms({ annualQty: 5000, customerRebate }, 'pcs')).toThrow(
    '对外返点需填写累计门槛和返点比例',
  );
});
