import { expect, test } from 'vitest';
import { buildAccount } from '../../test/builders/accounts.ts';
import { buildContact } from '../../test/builders/contacts.ts';
import { buildConversation } from '../../test/builders/conversations.ts';
import { buildMessage } from '../../test/builders/messages.ts';
import { serveRoutes } from '../../test/builders/route-server.ts';
import { serverRoutes } from '../../test/builders/server-routes.ts';
import { testDatabase } from '../../test/engines/test-database.ts';

const database = await testDatabase();

async function start(owner: string) {
  const core = await serverRoutes(database);
  const { id: accountId } = await buildAccount(database, { ownerUserId: owner });
  const conversation = await buildConversation(database, await buildContact(database, { accountId }));
  const { ask } = await serveRoutes(core.routes, owner);
  return { ...core, owner, conversation, chat: `/conversations/${conversation.id}`, ask };
}

test('lists a conversation where the user put it, and forgets what they have read', async () => {
  const { ask, chat, conversation, events } = await start('anna');
  for (const [action, views] of [
    ['archive', ['archived', 'all']],
    ['hide', ['removed', 'all']],
    ['restore', ['active', 'all']],
  ] as const) {
    expect(await ask('PATCH', `${chat}/list`, { action })).toMatchObject({ status: 200 });
    const found: string[] = [];
    for (const view of ['active', 'archived', 'removed', 'all']) {
      if ((await ask('GET', `/conversations?view=${view}`)).body.length > 0) found.push(view);
    }
    expect(found).toEqual(views);
  }
  expect(events).toHaveLength(3);
  expect(await ask('GET', '/conversations?view=closed')).toMatchObject({ status: 400 });

  const seen = await buildMessage(database, conversation);
  await buildMessage(database, conversation);
  expect(await ask('POST', `${chat}/read`, { messageIds: [seen.id] })).toEqual({
    status: 200,
    body: { ok: true },
  });
  const { body } = await ask('GET', '/conversations');
  expect(body).toMatchObject([{ unreadCount: 1 }]);
  const choices = await ask('GET', '/conversation-choices');
  expect(body).toMatchObject(choices.body);
  expect(await ask('POST', `${chat}/read`, { messageIds: Array(201).fill(seen.id) })).toMatchObject({
    status: 400,
  });
});

test('the next step of a conversation moves the tasks that stand for it, and no others', async () => {
  const { ask, owner, chat, conversation, workflow, events } = await start('ben');
  const monday = '2026-01-05T08:00:00.000Z';
  const tuesday = '2026-01-06T08:00:00.000Z';
  for (const [id, dueAt] of [
    ['mirror', monday],
    ['other-day', tuesday],
  ]) {
    await database.query(
      `INSERT INTO workbench_client_tasks (id, owner_user_id, contact_id, conversation_id, text, done, due_at, created_at)
       VALUES ($1, $2, $3, $4, '回访', 0, $5, $5)`,
      [id, owner, conversation.contactId, conversation.id, dueAt],
    );
  }
  const change = (patch: object) => ask('PATCH', `${chat}/intelligence`, patch);
  const statusOf = async (id: string) => (await workflow.get(owner, id)).task?.status;

  expect(await change({ nextAction: ' 回访 ', dueAt: '2026-01-05T16:00:00+08:00' })).toMatchObject({
    status: 200,
    body: {
      workflow: {
        stage: 'first_contact',
        stageSource: 'rules',
        stageSummary: '尚无聊天记录，等待首次接触。',
        stageEvidenceMessageIds: [],
        nextAction: '回访',
        dueAt: monday,
        nextActionStatus: 'pending',
      },
    },
  });
  await change({ nextActionStatus: 'completed' });
  expect([await statusOf(conversation.id), await statusOf('mirror')]).toEqual(['completed', 'completed']);
  expect(await statusOf('other-day')).toBeUndefined();
  const changes = (await workflow.get(owner, conversation.id)).task?.changes;
  expect(changes).toMatchObject([
    { action: 'rescheduled', afterDue: monday },
    { action: 'updated', afterDue: monday },
  ]);

  expect((await change({ stageOverride: 'quoting' })).body.workflow).toMatchObject({ stageSource: 'manual' });
  expect((await workflow.get(owner, conversation.id)).task?.changes).toHaveLength(2);
  expect(await change({})).toMatchObject({
    status: 400,
    body: { details: { formErrors: ['请提供要修改的内容'] } },
  });
  expect(events.filter(([type]) => type !== 'conversation.analysis.completed')).toEqual(
    Array(3).fill([
      'conversation.workflow.updated',
      conversation.accountId,
      { conversationId: conversation.id },
    ]),
  );
});
