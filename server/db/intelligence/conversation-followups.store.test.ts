import { expect, test } from 'vitest';
import { buildAccount } from '../../../test/builders/accounts.ts';
import { buildAnalysis } from '../../../test/builders/analyses.ts';
import { buildContact } from '../../../test/builders/contacts.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { dbTime } from '../records.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);

test('a new analysis refreshes open suggestions and leaves alone what the user decided', async () => {
  const { ownerUserId, id: accountId } = await buildAccount(database);
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const first = await buildAnalysis(database, conversation, 'quote sample payment delivery');
  expect(first.followups.map(({ sourceKey, status }) => `${sourceKey} ${status}`)).toEqual([
    'delivery pending',
    'payment pending',
    'quote pending',
    'sample pending',
  ]);
  const [delivery, payment, quote, sample] = first.followups;
  const completed = await repository.updateConversationFollowupStatus(
    ownerUserId,
    payment?.id ?? '',
    'completed',
  );
  const dismissed = await repository.updateConversationFollowupStatus(
    ownerUserId,
    quote?.id ?? '',
    'dismissed',
  );

  const news = { title: 'Ask again', dueAt: '2024-05-09T08:00:00.000Z', evidenceMessageIds: ['m2'] };
  const second = await buildAnalysis(database, conversation, 'complaint payment quote sample', news);
  expect(second.analysis).toMatchObject({
    id: first.analysis.id,
    keyPoints: ['complaint payment quote sample'],
  });
  expect(second.followups).toEqual([
    { ...sample, ...news, updatedAt: expect.any(String) },
    expect.objectContaining({ sourceKey: 'complaint', status: 'pending', ...news }),
    { ...delivery, status: 'dismissed', evidenceMessageIds: [], updatedAt: expect.any(String) },
    completed,
    dismissed,
  ]);

  const again = await buildAnalysis(database, conversation, 'delivery', news);
  expect(again.followups).toEqual([
    { ...delivery, ...news, updatedAt: expect.any(String) },
    completed,
    dismissed,
    expect.objectContaining({ sourceKey: 'sample', status: 'dismissed' }),
    expect.objectContaining({ sourceKey: 'complaint', status: 'dismissed' }),
  ]);
  // A page that still shows a step may end it for a day.
  await buildAnalysis(database, conversation, '');
  const late = await repository.updateConversationFollowupStatus(ownerUserId, sample?.id ?? '', 'completed');
  expect(late).toMatchObject({ title: 'Ask again', status: 'completed' });
  await database.query('UPDATE conversation_followups SET withdrawn_at = $1 WHERE withdrawn_at IS NOT NULL', [
    dbTime('2024-05-02T08:00:00.000Z'),
  ]);
  await buildAnalysis(database, conversation, '');
  const { rows } = await database.query('SELECT id FROM conversation_followups WHERE conversation_id = $1', [
    conversation.id,
  ]);
  expect(rows).toHaveLength(3);

  const stranger = ['a stranger', conversation.id] as const;
  expect(await repository.getConversationAnalysis(...stranger)).toBeNull();
  expect(await repository.listConversationFollowups(...stranger)).toEqual([]);
});

test("each completion and each new time is one event in the customer's history", async () => {
  const { ownerUserId, id: accountId } = await buildAccount(database);
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const { followups } = await buildAnalysis(database, conversation, 'quote');
  const id = followups[0]?.id ?? '';
  const events = async () => {
    const { rows } = await database.query(
      'SELECT kind, result FROM followup_events WHERE conversation_id = $1 ORDER BY occurred_at, kind DESC',
      [conversation.id],
    );
    return rows.map(({ kind, result }) => `${kind} ${result}`);
  };

  const completed = await repository.updateConversationFollowupStatus(
    ownerUserId,
    id,
    'completed',
    '2024-05-02T16:00:00+08:00',
  );
  expect(completed).toMatchObject({ status: 'completed', completedAt: completed?.updatedAt });
  expect(await events()).toEqual(['task_done Send a quotation']);
  const again = await repository.updateConversationFollowupStatus(ownerUserId, id, 'completed');
  expect(again?.completedAt).toBe(completed?.completedAt);

  const later = '2024-05-03T16:00:00+08:00';
  expect(await repository.updateConversationFollowupStatus(ownerUserId, id, 'pending', later)).toMatchObject({
    dueAt: '2024-05-03T08:00:00.000Z',
    completedAt: null,
  });
  await repository.updateConversationFollowupStatus(ownerUserId, id, 'completed');
  expect(await events()).toEqual([
    'task_done Send a quotation',
    `task_rescheduled Send a quotation：2024-05-02T08:00:00.000Z → ${later}`,
    'task_done Send a quotation',
  ]);
  expect(await repository.updateConversationFollowupStatus('a stranger', id, 'dismissed')).toBeNull();
  await expect(
    repository.updateConversationFollowupStatus(ownerUserId, id, 'pending', 'soon'),
  ).rejects.toThrow('Invalid database timestamp: soon');
  expect((await repository.listConversationFollowups(ownerUserId, conversation.id))[0]?.status).toBe(
    'completed',
  );
});

test('two clicks complete a suggestion once, also while the customer writes', async () => {
  const { ownerUserId, id: accountId } = await buildAccount(database);
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const { followups } = await buildAnalysis(database, conversation, 'quote sample payment');
  await Promise.all([
    ...[...followups, ...followups].map(({ id }) =>
      repository.updateConversationFollowupStatus(ownerUserId, id, 'completed'),
    ),
    ...followups.map(() => buildMessage(database, conversation)),
  ]);
  const { rows } = await database.query(
    "SELECT id FROM followup_events WHERE conversation_id = $1 AND kind = 'task_done'",
    [conversation.id],
  );
  expect(rows).toHaveLength(3);
});

test('taking back a verdict brings back the suggestions of exactly that trait', async () => {
  const { ownerUserId, id: accountId } = await buildAccount(database);
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  await buildAnalysis(database, conversation, 'lead_time:1 lead-time:1 lead_times:1');
  await buildAnalysis(database, conversation, '');
  const verdict = {
    conversationId: conversation.id,
    traitKey: 'lead_time',
    traitLabel: '关注交期',
  };
  const rejected = await repository.saveConversationTraitFeedback(ownerUserId, {
    ...verdict,
    verdict: 'rejected',
  });
  expect(rejected).toMatchObject({
    ...verdict,
    verdict: 'rejected',
    correctionText: null,
    actorUserId: ownerUserId,
  });
  const confirmed = await repository.saveConversationTraitFeedback(ownerUserId, {
    ...verdict,
    verdict: 'confirmed',
    correctionText: ' 30 天 ',
  });
  expect(confirmed).toEqual({
    ...rejected,
    verdict: 'confirmed',
    correctionText: '30 天',
    updatedAt: expect.any(String),
  });
  expect(await repository.listConversationTraitFeedback(ownerUserId, conversation.id)).toEqual([confirmed]);

  const remove = (owner: string) =>
    repository.deleteConversationTraitFeedback(owner, conversation.id, 'lead_time');
  expect([await remove('a stranger'), await remove(ownerUserId), await remove(ownerUserId)]).toEqual([
    false,
    true,
    false,
  ]);
  const pendingAfterRestoring = async (owner: string) => {
    await repository.restoreConversationFollowupsByTraitKey(owner, conversation.id, 'lead_time');
    const followups = await repository.listConversationFollowups(ownerUserId, conversation.id);
    return followups.filter(({ status }) => status === 'pending').map(({ sourceKey }) => sourceKey);
  };
  expect(await pendingAfterRestoring('a stranger')).toEqual([]);
  expect(await pendingAfterRestoring(ownerUserId)).toEqual(['lead_time:1']);
});
