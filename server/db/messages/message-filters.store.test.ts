import { expect, test } from 'vitest';
import { confirmedSend } from '../../../shared/messages/send-state.ts';
import { emptyDatabase } from '../../../test/engines/test-database.ts';
import { boardMessage, confirmedSendCondition, effectiveMessage } from './message-filters.ts';

const message = {
  status: 'sent',
  provider_message_id: null as string | null,
  direction: 'outbound',
  revoked_at: null as string | null,
  imported: false,
  message_type: 'text',
  body: '',
};

async function matcher() {
  const database = await emptyDatabase();
  return async (condition: (alias: string) => string, given: Partial<typeof message>) => {
    const { rows } = await database.query(
      `SELECT CASE WHEN ${condition('m')} THEN 1 ELSE 0 END AS fits
       FROM (SELECT $1::text AS status, $2::text AS provider_message_id, $3::text AS direction,
         $4::text AS revoked_at, $5::boolean AS imported, $6::text AS message_type, $7::text AS body) m`,
      Object.values({ ...message, ...given }),
    );
    return Number(rows[0]?.fits) === 1;
  };
}

test('the statement and the function agree on which messages have left', async () => {
  const fits = await matcher();
  const statuses = ['queued', 'sending', 'unknown', 'accepted', 'sent', 'delivered', 'read', 'failed'];
  for (const status of statuses) {
    for (const providerMessageId of ['wamid.1', '', null]) {
      const confirmed = await fits(confirmedSendCondition, {
        status,
        provider_message_id: providerMessageId,
      });
      expect({ status, providerMessageId, confirmed }).toEqual({
        status,
        providerMessageId,
        confirmed: confirmedSend({ status, providerMessageId }),
      });
    }
  }
});

test('what counts for the customer, and what for the work of the day', async () => {
  const fits = await matcher();
  for (const [given, effective, board] of [
    [{}, true, true],
    [{ status: 'accepted', provider_message_id: 'wamid.1' }, true, true],
    [{ status: 'accepted' }, false, true],
    [{ status: 'unknown' }, false, false],
    [{ direction: 'inbound', status: 'unknown' }, true, true],
    [{ direction: 'inbound', revoked_at: '2024-05-01' }, false, false],
    [{ imported: true }, false, false],
    [{ direction: 'inbound', message_type: 'system', body: '[回应 w1] 👍' }, false, false],
  ] as const) {
    const found = { effective: await fits(effectiveMessage, given), board: await fits(boardMessage, given) };
    expect({ ...given, ...found }).toEqual({ ...given, effective, board });
  }
});
