import type { DatabaseTransaction } from '../engine/database.ts';

interface ClientTask {
  id: string;
  text: string;
  dueAt: string | null;
  done: boolean;
}

export async function listConversationTasks(
  handle: DatabaseTransaction,
  owner: string,
  conversationId: string,
): Promise<ClientTask[]> {
  const { rows } = await handle.query<Omit<ClientTask, 'done'> & { done: number }>(
    `SELECT id, text, due_at AS "dueAt", done FROM workbench_client_tasks
     WHERE owner_user_id = $1 AND conversation_id = $2 ORDER BY created_at, id`,
    [owner, conversationId],
  );
  return rows.map((row) => ({ ...row, done: row.done === 1 }));
}
