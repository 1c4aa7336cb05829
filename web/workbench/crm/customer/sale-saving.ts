import type { z } from 'zod';
import {
  type SalesValue,
  salesCreateSchema,
  salesRevisionSchema,
} from '../../../../shared/crm/customer-sales.ts';
import type { CustomerSalesRecord, SalesRevisionEntry } from '../../../../shared/crm/sales-records.ts';
import { apiClient } from '../../../api/api-client.ts';
import { NewRecord } from '../../../editing/new-record.ts';
import { checked } from '../../../format/field-words.ts';

type NewSale = SalesValue & Omit<z.input<typeof salesCreateSchema>, 'requestId' | keyof SalesValue>;
type RevisionInput = z.input<typeof salesRevisionSchema>;
type Revision = Pick<RevisionInput, 'action' | 'reason' | 'value'>;

/** Stands in the history of a record that was corrected before its user knew that it was there. */
const reason = '首次保存未收到结果，已更正';

/** Notes sales, each once. Nothing is ever overwritten: what is corrected after a lost answer is the next version. */
export function saleSaving(customerId: string) {
  const creation = new NewRecord<NewSale>();
  const revision = new NewRecord<Revision>();
  const revise = (id: string, input: RevisionInput) =>
    apiClient.reviseCustomerSale(customerId, id, checked(salesRevisionSchema, input));
  const next = ({ version }: CustomerSalesRecord) => ({
    expectedVersion: version,
    requestId: crypto.randomUUID(),
  });

  return {
    create: (sale: NewSale) =>
      creation.save<CustomerSalesRecord>(sale, {
        create: (named) => apiClient.createCustomerSale(customerId, checked(salesCreateSchema, named)),
        async correct(made, over) {
          const { id, current, kind, conversationId, quoteId } = made;
          if (current.action === 'retract') return undefined;
          if (kind === sale.kind && conversationId === sale.conversationId && quoteId === sale.quoteId) {
            const value = saleOf(over({ ...made, ...saleOf(current) }));
            return revise(id, { ...next(made), action: 'correct', reason, value });
          }
          // What a record is about stays: another takes its place.
          await revise(id, { ...next(made), action: 'retract', reason });
          return undefined;
        },
      }),
    revise: ({ id, version }: CustomerSalesRecord, typed: Revision) =>
      revision.save<CustomerSalesRecord>(typed, {
        create: (named) => revise(id, { ...named, expectedVersion: version }),
        correct: async (made, over) => revise(id, { ...over(revisionOf(made.current)), ...next(made) }),
      }),
  };
}

function revisionOf({ action, reason: given, ...value }: SalesRevisionEntry): Revision {
  const isRetracted = action === 'retract';
  return {
    action: isRetracted ? 'retract' : 'correct',
    reason: given ?? '',
    value: isRetracted ? undefined : saleOf(value),
  };
}

function saleOf({ feedback, outcome, amount, currency, note, occurredAt }: SalesValue): SalesValue {
  return { feedback, outcome, amount, currency, note, occurredAt };
}
