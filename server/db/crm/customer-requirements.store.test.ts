import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type RequirementAction,
  requirementActionSchema,
} from '../../../shared/crm/customer-requirements.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { bindStores } from '../bind-stores.ts';
import { Repository } from '../repository.ts';
import { customerRequirements } from './customer-requirements-repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
const store = bindStores(database, customerRequirements);

/** A customer who wrote two messages. */
async function buildTalk() {
  const contact = await buildContact(database);
  const conversation = await buildConversation(database, contact);
  const first = await buildMessage(database, conversation, {
    body: 'We need 500 pumps',
    occurredAt: '2026-01-05T09:00:00.000Z',
  });
  const account = await repository.accountOfAnyOwner(contact.accountId);
  const { rows } = await database.query<{ customer_id: string }>(
    'SELECT customer_id FROM contacts WHERE id = $1',
    [contact.id],
  );
  const customerId = rows[0]?.customer_id ?? '';
  const owner = account?.ownerUserId ?? '';
  const place = { customerId, accountId: contact.accountId, conversationId: conversation.id };
  const act = (expectedVersion: number, given: Partial<RequirementAction>) =>
    store.changeRequirements(
      owner,
      customerId,
      requirementActionSchema.parse({
        requestId: randomUUID(),
        accountId: place.accountId,
        conversationId: place.conversationId,
        expectedVersion,
        action: 'manual',
        field: 'quantity',
        ...given,
      }),
    );
  return { owner, place, conversation, first, act };
}

test('a proposal becomes what is wanted only by a decision, and not once the customer has written again', async () => {
  const { place, owner, conversation, first, act } = await buildTalk();
  expect(await store.requirementsOf(owner, place)).toBeNull();
  const proposed = await act(0, { action: 'propose', value: '500', messageId: first.id });
  expect(proposed).toMatchObject({
    version: 1,
    confirmed: { quantity: null },
    candidates: [{ status: 'pending' }],
  });
  const candidateId = proposed.candidates[0]?.id ?? '';
  expect(await act(1, { action: 'confirm', candidateId })).toMatchObject({ confirmed: { quantity: '500' } });
  await expect(act(2, { action: 'reject', candidateId })).rejects.toMatchObject({
    code: 'REQUIREMENTS_CANDIDATE_RESOLVED',
  });

  const second = await act(2, { action: 'propose', value: '600', messageId: first.id });
  const secondId = second.candidates[1]?.id ?? '';
  expect(second.candidates[1]).toMatchObject({ conflict: true, stale: false });
  await expect(act(3, { action: 'confirm', candidateId: secondId })).rejects.toMatchObject({
    code: 'REQUIREMENTS_CONFIRMED_CONFLICT',
  });
  await buildMessage(database, conversation, {
    direction: 'outbound',
    body: 'OK',
    occurredAt: '2026-01-05T09:01:00.000Z',
  });
  const thumb = {
    messageType: 'system',
    body: '[回应 w1] 👍',
    occurredAt: '2026-01-05T09:01:30.000Z',
  } as const;
  await buildMessage(database, conversation, thumb);
  expect((await store.requirementsOf(owner, place))?.candidates[1]?.stale).toBe(false);
  await buildMessage(database, conversation, { body: 'Rather 700', occurredAt: '2026-01-05T09:02:00.000Z' });
  await expect(
    act(3, { action: 'confirm', candidateId: secondId, replaceConfirmed: true }),
  ).rejects.toMatchObject({ code: 'REQUIREMENTS_STALE' });
  expect(await act(3, { action: 'reject', candidateId: secondId })).toMatchObject({
    version: 4,
    confirmed: { quantity: '500' },
  });
});

test('a revoked message is no evidence', async () => {
  const { place, owner, first, act } = await buildTalk();
  const { candidates } = await act(0, { action: 'propose', value: '500', messageId: first.id });
  await database.query('UPDATE messages SET revoked_at = created_at WHERE id = $1', [first.id]);
  expect(await store.requirementsOf(owner, place)).toMatchObject({
    sourceStatus: { [first.id]: 'revoked' },
    candidates: [{ sourceUnavailable: 'revoked', stale: true }],
  });
  await expect(act(1, { action: 'confirm', candidateId: candidates[0]?.id })).rejects.toMatchObject({
    code: 'REQUIREMENTS_NOT_FOUND',
  });
  // Refreshed, the page would still propose it.
  await expect(act(0, { action: 'propose', value: '500', messageId: first.id })).rejects.toMatchObject({
    code: 'REQUIREMENTS_NOT_FOUND',
  });
  expect((await store.listRequirementEvidence(owner, place)).items).toEqual([]);
});

test('the same request at the same moment gives one revision, and two edits of one version one success', async () => {
  const { act, place, owner } = await buildTalk();
  await expect(act(1, { value: '1' })).rejects.toMatchObject({ message: '需求已更新，请刷新' });
  const requestId = randomUUID();
  const twins = await Promise.all([act(0, { requestId, value: '5' }), act(0, { requestId, value: ' 5 ' })]);
  expect(twins.map(({ version }) => version)).toEqual([1, 1]);
  await expect(act(0, { requestId, value: '6' })).rejects.toMatchObject({
    code: 'REQUIREMENTS_REQUEST_CONFLICT',
  });
  const edits = await Promise.allSettled([act(1, { value: '7' }), act(1, { value: '8' })]);
  expect(edits.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
  expect((await store.requirementsOf(owner, place))?.version).toBe(2);
});

test('records show to their owner, for as long as their conversation is with the customer', async () => {
  const { act, place, owner, first } = await buildTalk();
  const record = await act(0, { value: '5' });
  expect(await store.listRequirements(owner, place.customerId)).toEqual({
    items: [record],
    nextCursor: null,
  });
  expect((await store.listRequirementEvidence(owner, place)).items).toMatchObject([
    { id: first.id, occurredAt: first.occurredAt },
  ]);
  await expect(store.listRequirements('ben', place.customerId)).rejects.toMatchObject({ httpStatus: 404 });
  await expect(store.requirementsOf('ben', place)).rejects.toMatchObject({ code: 'REQUIREMENTS_NOT_FOUND' });
  await database.query('DELETE FROM messages WHERE conversation_id = $1', [place.conversationId]);
  await database.query('DELETE FROM conversations WHERE id = $1', [place.conversationId]);
  expect((await store.listRequirements(owner, place.customerId)).items).toEqual([]);
});
