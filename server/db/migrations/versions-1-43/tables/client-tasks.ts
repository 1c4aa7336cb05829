export const clientPanelSchema = `CREATE TABLE workbench_client_tasks (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  contact_id VARCHAR(36) NOT NULL,
  conversation_id VARCHAR(36) NOT NULL,
  text VARCHAR(300) NOT NULL,
  done INTEGER NOT NULL DEFAULT 0,
  due_at VARCHAR(40),
  created_at VARCHAR(32) NOT NULL
);`;

export const clientPanelIndexes = [
  { name: 'client_tasks_owner_contact_idx', columns: 'owner_user_id,contact_id,conversation_id' },
  { name: 'client_tasks_owner_due_idx', columns: 'owner_user_id,done,due_at' },
];

/**
 * Copies the next action of each conversation into a task under the conversation's id. A task that an interrupted
 * run has already written is passed over. `created_at` becomes the same ISO text that later tasks carry.
 */
export function legacyClientTasks(mysql = false): string {
  const createdAt = mysql
    ? `concat(replace(cast(conversations.created_at AS CHAR), ' ', 'T'), 'Z')`
    : `to_char(conversations.created_at AT TIME ZONE 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"')`;
  return `INSERT INTO workbench_client_tasks
      (id, owner_user_id, contact_id, conversation_id, text, done, due_at, created_at)
    SELECT conversations.id, channel_accounts.owner_user_id, conversations.contact_id, conversations.id,
      left(conversations.next_action, 300),
      CASE WHEN conversations.next_action_status = 'completed' THEN 1 ELSE 0 END,
      conversations.due_at, ${createdAt}
    FROM conversations
    JOIN channel_accounts ON channel_accounts.id = conversations.account_id
    WHERE channel_accounts.owner_user_id IS NOT NULL AND conversations.next_action <> ''
      AND NOT EXISTS (SELECT 1 FROM workbench_client_tasks task WHERE task.id = conversations.id)`;
}
