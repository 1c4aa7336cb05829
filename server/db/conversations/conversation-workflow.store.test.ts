import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { Conversation } from '../../../shared/types.ts';
import { buildAnalysis } from '../../../test/builders/analyses.ts';
import { buildConversation } from '../../../test/builders/conversations.ts';
import { buildMessage } from '../../../test/builders/messages.ts';
import { testDatabase } from '../../../test/engines/test-database.ts';
import { insertIfAbsent } from '../engine/conditional-writes.ts';
import type { Database } from '../engine/database.ts';
import { now } from '../records.ts';
import { Repository } from '../repository.ts';

const database = await testDatabase();
const repository = new Repository(database);
const monday = '2024-05-06T08:00:00.000Z';
const tuesday = '2024-05-07T08:00:00.000Z';

async function chatWithOwner() {
  const chat = await buildConversation(database);
  const owner = (await repository.accountOfAnyOwner(chat.accountId))?.ownerUserId ?? '';
  const change = (patch: Parameters<Repository['updateConversationWorkflow']>[2]) =>
    repository.updateConversationWorkflow(owner, chat.id, patch);
  return { chat, owner, change };
}

async function addTask(chat: Conversation, owner: string, text: string, dueAt: string | null, done = 0) {
  const id = randomUUID();
  await insertIfAbsent(database, 'workbench_client_tasks', {
    id,
    owner_user_id: owner,
    contact_id: chat.contactId,
    conversation_id: chat.id,
    text,
    due_at: dueAt,
    done,
    created_at: now(),
  });
  return id;
}

async function task(id: string) {
  const { rows } = await database.query(
    'SELECT text, due_at, done, completed_at FROM workbench_client_tasks WHERE id = $1',
    [id],
  );
  return rows[0];
}

test('editing a step opens it again, and a step without a text has no time', async () => {
  const { change } = await chatWithOwner();
  const step = { nextAction: 'Call Maria', dueAt: monday, nextActionStatus: 'pending' };
  expect(await change({ nextAction: 'Call Maria', dueAt: '2024-05-06T16:00:00+08:00' })).toMatchObject(step);
  expect(await change({ nextActionStatus: 'completed', stageOverride: 'sample' })).toMatchObject({
    ...step,
    nextActionStatus: 'completed',
    stageOverride: 'sample',
  });
  expect(await change({ stageOverride: null })).toMatchObject({
    nextActionStatus: 'completed',
    stageOverride: null,
  });
  expect(await change({ nextAction: 'Send sample' })).toMatchObject({ ...step, nextAction: 'Send sample' });
  expect(await change({ nextAction: '', dueAt: tuesday })).toMatchObject({ nextAction: '', dueAt: null });
});

test('suggestions show until the user writes a step of their own', async () => {
  const { chat, owner, change } = await chatWithOwner();
  const { followups } = await buildAnalysis(database, chat, 'done later soon');
  for (const [index, status, due] of [
    [0, 'completed', '2024-05-01T08:00:00.000Z'],
    [1, 'pending', tuesday],
    [2, 'pending', monday],
  ] as const) {
    await repository.updateConversationFollowupStatus(owner, followups[index]?.id ?? '', status, due);
  }
  const suggested = { nextAction: 'Send a quotation', dueAt: monday, isStepSuggested: true };
  expect(await repository.conversationOfAnyOwner(chat.id)).toMatchObject(suggested);
  expect(await change({ stageOverride: 'inquiry' })).toMatchObject(suggested);
  expect(await change({ nextAction: '' })).toMatchObject({
    nextAction: '',
    dueAt: null,
    isStepSuggested: false,
  });
});

test('the task that stands for the step follows it, and no other', async () => {
  const { chat, owner, change } = await chatWithOwner();
  const long = `Ask  Maria for ${'samples '.repeat(50)}`.trim();
  await change({ nextAction: long, dueAt: monday });
  const mirror = await addTask(chat, owner, long.slice(0, 300), monday);
  const sameText = await addTask(chat, owner, long.slice(0, 300), tuesday);

  await change({ nextActionStatus: 'completed' });
  expect(await task(mirror)).toMatchObject({ done: 1, completed_at: expect.any(String) });
  await change({ nextAction: 'Call', dueAt: tuesday });
  expect(await task(mirror)).toMatchObject({ text: 'Call', due_at: tuesday, done: 0 });
  await change({ nextAction: '' });
  expect(await task(mirror)).toMatchObject({ text: 'Call', due_at: null });
  expect(await task(sameText)).toMatchObject({ text: long.slice(0, 300), due_at: tuesday, done: 0 });
});

test('a sixth open task is refused, and nothing changes', async () => {
  const { chat, owner, change } = await chatWithOwner();
  await change({ nextAction: 'Call' });
  await addTask(chat, owner, 'Call', null);
  for (const text of ['1', '2', '3', '4']) await addTask(chat, owner, text, null);
  const completed = await change({ nextActionStatus: 'completed' });
  expect(completed).toMatchObject({ nextActionStatus: 'completed' });
  await addTask(chat, owner, '5', null);
  await expect(change({ nextActionStatus: 'pending' })).rejects.toMatchObject({
    code: 'CLIENT_TASK_LIMIT',
    httpStatus: 422,
  });
  expect(await repository.conversationOfAnyOwner(chat.id)).toEqual(completed);
});

test("the customer's history tells what was done and what was put off", async () => {
  const { chat, change } = await chatWithOwner();
  const history = async () => {
    const { rows } = await database.query(
      'SELECT kind, result FROM followup_events WHERE conversation_id = $1',
      [chat.id],
    );
    return new Set(rows.map(({ kind, result }) => `${kind} ${result}`));
  };
  await change({ nextAction: 'Call' });
  await change({ dueAt: monday });
  await change({ dueAt: monday });
  await change({ dueAt: null });
  await change({ nextActionStatus: 'completed' });
  await change({ nextActionStatus: 'completed' });
  expect(await history()).toEqual(
    new Set([
      `task_rescheduled Call：未定 → ${monday}`,
      `task_rescheduled Call：${monday} → 未定`,
      'task_done Call',
    ]),
  );
});

test("another owner's chat reads as missing", async () => {
  const { chat } = await chatWithOwner();
  const patch = { nextAction: 'Call' };
  expect(await repository.updateConversationWorkflow('stranger', chat.id, patch)).toBeNull();
  expect(await repository.conversationOfAnyOwner(chat.id)).toEqual(chat);
  const nobody = repository.updateConversationWorkflow('', chat.id, patch);
  await expect(nobody).rejects.toThrow('Owner identity required');
});

test('finished steps, status reports and new messages at the same moment never deadlock', async () => {
  const { chat, owner } = await chatWithOwner();
  const failures: unknown[] = [];
  // Deadlocks are repeated, and would not show otherwise.
  const watched: Database = {
    kind: database.kind,
    query: (text, params) => database.query(text, params),
    exec: (text) => database.exec(text),
    close: () => database.close(),
    transaction: (callback) =>
      database.transaction(callback).catch((error: unknown) => {
        failures.push(error);
        throw error;
      }),
  };
  const busy = new Repository(watched);
  const { followups } = await buildAnalysis(database, chat, 'quote');
  const suggestion = followups[0]?.id ?? '';
  for (let round = 0; round < 20; round++) {
    const sent = await buildMessage(database, chat, {
      direction: 'outbound',
      status: 'sending',
      clientMessageId: randomUUID(),
    });
    const step = { nextAction: `Call ${round}` };
    await Promise.all([
      busy.updateConversationWorkflow(owner, chat.id, { ...step, nextActionStatus: 'completed' }),
      busy.updateMessageStatusMonotonic(sent.id, 'sent'),
      busy.updateConversationFollowupStatus(owner, suggestion, 'completed'),
      buildMessage(watched, chat),
      // MySQL locks the account for this, and all others refer to it.
      busy.updateAccountStatus(chat.accountId, 'connected'),
      busy.updateConversationWorkflow(owner, chat.id, { ...step, nextActionStatus: 'pending' }),
      busy.updateMessageStatusMonotonic(sent.id, 'delivered'),
      busy.updateConversationFollowupStatus(owner, suggestion, 'pending'),
      buildMessage(watched, chat),
      busy.updateAccountStatus(chat.accountId, 'connected'),
    ]);
  }
  expect(failures).toEqual([]);
});
