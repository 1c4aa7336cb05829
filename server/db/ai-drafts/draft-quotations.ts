import type { DatabaseTransaction } from '../engine/database.ts';

export const draftQuotations = { quotations };

export interface DraftQuotation {
  number: string;
  status: string;
  currency: string;
  validUntil: string;
  lines: { model: string; incoterm?: string | undefined; unitPrice: number; quantity: number }[];
}

/**
 * The two newest quotations for a contact that nobody has deleted, with what the customer may see of them. One that was withdrawn from
 * its chat holds as little as a void one.
 */
async function quotations(
  handle: DatabaseTransaction,
  owner: string,
  contactId: string,
): Promise<DraftQuotation[]> {
  const { rows } = await handle.query<{ number: string; status: string; payload_json: string }>(
    `SELECT number, payload_json, CASE WHEN EXISTS (
         SELECT 1 FROM messages m WHERE m.id = document.message_id AND m.revoked_at IS NOT NULL
       ) THEN 'void' ELSE status END AS status
     FROM workbench_documents document
     WHERE owner_user_id = $1 AND contact_id = $2 AND type = 'QUOTATION'
       AND deleted_at IS NULL
     ORDER BY created_at DESC, id DESC LIMIT 2`,
    [owner, contactId],
  );
  return rows.map(({ number, status, payload_json }) => {
    const { currency = '', validUntil, lines = [] }: Partial<DraftQuotation> = JSON.parse(payload_json);
    return {
      number,
      status,
      currency,
      validUntil: validUntil ?? '',
      lines: lines
        .slice(0, 3)
        .map(({ model, incoterm, unitPrice, quantity }) => ({ model, incoterm, unitPrice, quantity })),
    };
  });
}
