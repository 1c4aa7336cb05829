import { compareCodeUnits } from '../text.ts';
import { type SalesCreate, type SalesValue, salesAmountSchema } from './customer-sales.ts';

/** One state of a record; the last one counts. */
export interface SalesRevisionEntry extends SalesValue {
  id: string;
  version: number;
  action: 'create' | 'correct' | 'retract';
  reason: string | null;
  actorUserId: string;
  createdAt: string;
}

/** A record as lists show it. One whose last action is "retract" no longer counts. */
export interface CurrentSalesRecord {
  id: string;
  customerId: string;
  accountId: string;
  conversationId: string;
  quoteId: string | null;
  kind: SalesCreate['kind'];
  version: number;
  current: SalesRevisionEntry;
}

export interface CustomerSalesRecord extends CurrentSalesRecord {
  history: SalesRevisionEntry[];
}

export interface SalesSum {
  currency: string | null;
  /** Null as soon as one of them is not known. */
  amount: string | null;
  count: number;
}

/** The deals that were won, by currency. */
export function summarizeCustomerSales(
  records: readonly Pick<CurrentSalesRecord, 'kind' | 'current'>[],
): SalesSum[] {
  const sums = new Map<string | null, { cents: bigint | null; count: number }>();
  for (const { kind, current } of records) {
    const { action, outcome, amount, currency } = current;
    if (kind !== 'outcome' || action === 'retract' || outcome !== 'won') continue;
    const sum = sums.get(currency) ?? { cents: 0n, count: 0 };
    const cents = currency === null ? null : centsOf(amount);
    sum.cents = sum.cents === null || cents === null ? null : sum.cents + cents;
    sum.count += 1;
    sums.set(currency, sum);
  }
  return [...sums]
    .toSorted(([a], [b]) => (a === null ? 1 : b === null ? -1 : a < b ? -1 : 1))
    .map(([currency, { cents, count }]) => ({
      currency,
      amount: cents === null ? null : `${cents / 100n}.${String(cents % 100n).padStart(2, '0')}`,
      count,
    }));
}

/** Without a binary number, which would round what it can't hold. */
function centsOf(amount: string | null): bigint | null {
  if (amount === null || !salesAmountSchema.safeParse(amount).success) return null;
  const [whole = '0', fraction = ''] = amount.split('.');
  return BigInt(whole) * 100n + BigInt(fraction.padEnd(2, '0'));
}

/** The last said of several, whatever offsets their times are written with; of those at one time the one noted last. */
export function newestFeedback<Item extends Pick<CurrentSalesRecord, 'id' | 'current'>>(
  records: readonly Item[],
): Item | undefined {
  const time = ({ current }: Item) => Date.parse(current.occurredAt);
  return records.toSorted(
    (a, b) =>
      time(b) - time(a) ||
      compareCodeUnits(b.current.createdAt, a.current.createdAt) ||
      compareCodeUnits(b.id, a.id),
  )[0];
}

/** The one owner of all these accounts, if there is one. */
export function customerSalesOwnerScope(
  accounts: readonly { id: string; ownerUserId?: string | null }[],
  accountIds: readonly string[],
): string | null {
  const owners = new Set(accountIds.map((id) => accounts.find((account) => account.id === id)?.ownerUserId));
  const [owner] = owners;
  return owners.size === 1 && owner ? owner : null;
}
