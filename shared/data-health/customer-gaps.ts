import type { Contact } from '../types.ts';

/** What the owner has yet to fill in of a customer: the health check counts by it, the contacts' list filters by it. */
export function missingCustomer({ phone, company }: Pick<Contact, 'phone' | 'company'>): string[] {
  return [!phone.trim() && '电话', !company.trim() && '公司名'].filter((field) => field !== false);
}
