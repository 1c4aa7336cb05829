import type { ManualFollowup } from '../../../shared/crm/customer-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';

/** The clocks of page and server may differ a little. */
const CLOCK_TOLERANCE_MS = 60_000;

/** The follow-up with its time, which is now unless it says otherwise. One that is still to come is a task. */
export function occurredFollowup(followup: ManualFollowup, now: number) {
  const { occurredAt = new Date(now).toISOString() } = followup;
  if (Date.parse(occurredAt) > now + CLOCK_TOLERANCE_MS) {
    throw new DomainError('FOLLOWUP_NOT_OCCURRED', 422, '只能记录已经发生的跟进，计划事项请记为任务');
  }
  return { ...followup, occurredAt };
}
