import { PricingRefusal } from './pricing-refusal.ts';
import type { LandedQuoteRequest } from './quote-request.ts';

/** The clause of a rebate that the customer was promised. One that is only reserved stays with the owner. */
export function customerRebateTerms(concession: LandedQuoteRequest['concession'], unit: string): string {
  if (!concession?.customerRebate) return '';
  const { annualQty, rebatePercent, customerRebate } = concession;
  if (!annualQty || !rebatePercent) throw new PricingRefusal('对外返点需填写累计门槛和返点比例');
  return [
    `Rebate: ${annualQty} ${unit} accumulated; ${rebatePercent}%.`,
    `Period: ${customerRebate.period}`,
    `Basis: ${customerRebate.basis}`,
    `Settlement: ${customerRebate.settlement}`,
  ].join('\n');
}

/** The unit in such a clause. */
export const rebateUnit = /(?<=Rebate: \d+ )\S.*?(?= accumulated; )/g;
