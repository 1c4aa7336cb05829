/** Rows that refer to nothing, by the column that refers. The copy is refused when one of these finds any. */
export const orphanChecks: readonly { name: string; sql: string }[] = [
  missingParent('contacts.customer_id', 'customers'),
  missingParent('followup_events.customer_id', 'customers'),
  missingParent('followup_events.account_id', 'channel_accounts'),
  missingParent('customer_identity_pending.contact_id', 'contacts'),
  missingParent('provider_session_keys.account_id', 'channel_accounts'),
  missingParent('contacts.account_id', 'channel_accounts'),
  missingParent('conversations.account_id', 'channel_accounts'),
  missingParent('conversations.contact_id', 'contacts'),
  missingParent('messages.account_id', 'channel_accounts'),
  // A chat that was removed from the list leaves its messages and a history link with its id.
  {
    name: 'messages.conversation_id',
    sql: `SELECT count(*) AS count FROM messages
      WHERE NOT EXISTS (SELECT 1 FROM conversations chat
          WHERE chat.id = messages.conversation_id AND chat.account_id = messages.account_id)
        AND NOT EXISTS (SELECT 1 FROM conversation_history_links chat
          WHERE chat.id = messages.conversation_id AND chat.account_id = messages.account_id)`,
  },
  missingParent('translations.message_id', 'messages'),
  missingParent('translations.profile_id', 'ai_provider_profiles'),
  missingParent('meta_account_credentials.account_id', 'channel_accounts'),
  missingParent('meta_account_credentials.app_config_id', 'meta_app_configs'),
];

function missingParent(name: string, parent: string) {
  const [table] = name.split('.');
  return {
    name,
    sql: `SELECT count(*) AS count FROM ${table}
      WHERE ${name} IS NOT NULL AND NOT EXISTS (SELECT 1 FROM ${parent} parent WHERE parent.id = ${name})`,
  };
}
