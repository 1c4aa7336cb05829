import { z } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import { PricingRefusal } from '../../../shared/pricing/pricing-refusal.ts';
import type { RefusalCode } from '../../../shared/refusal-code.ts';

/**
 * A price that can't be worked out is refused with its reason. Every other failure is ours, and its text may hold what no
 * user should read.
 */
export async function refusingAs<Result>(
  code: RefusalCode,
  work: () => Promise<Result>,
  {
    /** A refusal that has a code of its own keeps it. */
    passesOn = false,
    words = (reason: string) => reason,
  } = {},
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof DomainError && passesOn) throw error;
    if (error instanceof DomainError) throw new DomainError(code, 422, words(error.message), error.details);
    if (error instanceof PricingRefusal) throw new DomainError(code, 422, words(error.message));
    if (error instanceof z.ZodError) {
      throw new DomainError(code, 422, words(error.issues.map(({ message }) => message).join('；')));
    }
    throw error;
  }
}
