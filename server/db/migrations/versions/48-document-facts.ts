import { updateRow } from '../../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../../engine/database.ts';
import type { SchemaVersion } from '../schema-version.ts';
import { addColumns } from '../table-changes.ts';

/** A document may be a hundred times as long as all that lists and rules ask of it, so this gets columns of its own. */
export const documentFacts: SchemaVersion = {
  version: 48,
  name: 'document_facts',
  async apply(transaction) {
    await addColumns(transaction, 'workbench_documents', {
      deleted_at: 'VARCHAR(40)',
      currency: 'VARCHAR(40)',
      total: 'DOUBLE PRECISION',
      issue_date: 'VARCHAR(40)',
      valid_until: 'VARCHAR(40)',
      row_json: 'TEXT',
      offer_json: 'TEXT',
    });
    let last = '';
    for (;;) {
      const documents = await readDocuments(transaction, last);
      for (const { id, payload, details } of documents) {
        const facts = factsOf(JSON.parse(payload), JSON.parse(details));
        await updateRow(transaction, 'workbench_documents', id, facts);
        last = id;
      }
      if (documents.length === 0) return;
    }
  },
};

async function readDocuments(transaction: DatabaseTransaction, after: string) {
  const { rows } = await transaction.query<{ id: string; payload: string; details: string }>(
    `SELECT id, payload_json AS payload, private_json AS details FROM workbench_documents
     WHERE id > $1 ORDER BY id LIMIT 100`,
    [after],
  );
  return rows;
}

interface Line {
  productId?: string | null;
  model?: string;
  name?: string;
  incoterm?: string;
  unitPrice?: unknown;
}

interface Decision {
  productId?: string;
  marginPercent?: unknown;
  businessSnapshot?: { marginTiers?: { floor?: unknown } };
}

interface Payload extends Record<string, unknown> {
  buyer?: { name?: string };
  lines?: Line[];
  freightStatement?: string;
}

/** Documents of the program's first days lack some fields. */
function factsOf(payload: Payload, { documentDeletedAt, pricingDecisions }: Record<string, unknown>) {
  const { buyer, lines = [], totalCartons = 0, totalCbm = 0, freightStatement = '' } = payload;
  const decisions: (Decision | null)[] = Array.isArray(pricingDecisions) ? pricingDecisions : [];
  const rowPart = {
    buyer: { name: buyer?.name ?? '' },
    lines: lines.map(({ incoterm = 'FOB' }) => ({ incoterm })),
    totalCartons,
    totalCbm,
  };
  const offer = {
    freightExcluded: /freight not included|不含运费/i.test(freightStatement),
    lines: lines.map(({ productId = null, model, name = '', unitPrice }, index) => {
      const decision = decisions[index];
      const own = decision?.productId === productId ? decision : undefined;
      return {
        productId,
        name: model || name,
        price: numberOrNull(unitPrice),
        marginPercent: numberOrNull(own?.marginPercent),
        floorMarginPercent: numberOrNull(own?.businessSnapshot?.marginTiers?.floor),
      };
    }),
  };
  return {
    deleted_at: shortText(documentDeletedAt),
    currency: shortText(payload.currency),
    total: numberOrNull(payload.total),
    issue_date: shortText(payload.issueDate),
    valid_until: shortText(payload.validUntil),
    row_json: JSON.stringify(rowPart),
    offer_json: JSON.stringify(offer),
  };
}

const shortText = (value: unknown) => (typeof value === 'string' && value ? value.slice(0, 40) : null);
const numberOrNull = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null);
