// An open draft panel asks for the draft every two seconds: with 20,000 messages in the chat that may take three times as
// long as with 200, while nothing changes.

import { aiDraftRepository } from '../server/db/ai-drafts/ai-draft-repository.ts';
import { migrate } from '../server/db/migrations/migrate.ts';
import type { DraftResult } from '../shared/ai-drafts/draft.ts';
import { buildAccount } from '../test/builders/accounts.ts';
import { buildContact } from '../test/builders/contacts.ts';
import { buildConversation } from '../test/builders/conversations.ts';
import { onEveryEngine } from './every-engine.ts';
import { median } from './median.ts';

const LIMIT = 3;
const ROUNDS = 101;

await onEveryEngine(async (engine, open) => {
  const database = await open('drafts');
  await migrate(database);
  const drafts = aiDraftRepository(database);
  const owner = 'u_wang';
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });

  /** In ms. */
  async function reading(messages: number): Promise<number> {
    const { id } = await buildConversation(database, await buildContact(database, { accountId }));
    // Rows go in 200 to a statement: 200 messages take one statement, 20,000 take 100. A number
    // that is no multiple of 200 would be rounded up to the next.
    for (let first = 0; first < messages; first += 200) {
      const rows = Array.from({ length: 200 }, (_, index) => {
        // Message n lies n minutes after the start of 2026 in UTC, so each has a time of its own,
        // and 20,000 of them reach to 14 January.
        const time = new Date(Date.UTC(2026, 0, 1) + (first + index) * 60_000).toISOString();
        const at = time.replace('T', ' ').replace('Z', '');
        // The first 24 characters of the chat's id and 12 digits make up the 36 of a UUID: message
        // 5 ends in 000000000005. The number keeps the ids within a chat apart.
        return `('${id.slice(0, 24)}${String(first + index).padStart(12, '0')}', '${accountId}', '${id}', 'inbound', 'text',
          'We need a price for 500 pieces, delivered to Hamburg in March, with our logo.', 'read', '${at}', '${at}')`;
      });
      await database.query(
        `INSERT INTO messages
           (id, account_id, conversation_id, direction, message_type, body, status, occurred_at, created_at)
         VALUES ${rows.join(', ')}`,
      );
    }
    // As every engine does by itself before long.
    await database.exec(engine === 'mysql' ? 'ANALYZE TABLE messages' : 'ANALYZE messages');
    // The draft is claimed and completed once all messages are stored, so that the rounds below
    // read a finished draft while nothing changes.
    const run = (await drafts.claim(owner, id, 'manual')) ?? '';
    const result = {} as DraftResult;
    await drafts.complete(owner, id, run, { result, elapsedMs: 1, tokens: { prompt: 1, completion: 1 } });
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now();
      const { status } = await drafts.state(owner, id);
      times.push(performance.now() - start);
      // Checked after the clock has stopped. A draft in another state might take less work to
      // answer, and its times would mean nothing here.
      if (status !== 'completed') throw new Error(`The draft is ${status}`);
    }
    return median(times);
  }

  // Both chats are in the same database, so the second reading has the 200 messages of the first
  // in its table too.
  const [short, long] = [await reading(200), await reading(20_000)];
  const ratio = long / short;
  const verdict = ratio <= LIMIT ? 'ok' : 'TOO SLOW';
  console.log(
    `${engine}: ${short.toFixed(2)} ms, with 20,000 messages ${long.toFixed(2)} ms: ${ratio.toFixed(1)} times, ${verdict}`,
  );
  await database.close();
});
