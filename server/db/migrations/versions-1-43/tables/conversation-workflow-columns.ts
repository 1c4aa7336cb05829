/** The user's next step on a conversation: column name and type, in the order in which they were added. */
export const workflowColumns = [
  ['next_action', 'TEXT'],
  ['due_at', 'VARCHAR(32)'],
  ['next_action_status', "VARCHAR(16) NOT NULL DEFAULT 'pending'"],
  ['stage_override', 'VARCHAR(32)'],
] as const;

export const workflowIndex = {
  table: 'conversations',
  name: 'conversations_followup_idx',
  columns: 'account_id, next_action_status, due_at',
} as const;
