export interface CatalogueTable {
  readonly name: string;
  readonly primaryKey: readonly string[];
  /** Every column of the newest schema version, under its PostgreSQL name. */
  readonly columns: readonly string[];
  /** The columns of a timestamp type: neither days nor times kept as text. */
  readonly temporalColumns: readonly string[];
}

/**
 * Every table that the migrations create. Each one stands after the tables that its foreign keys name, so rows can
 * be inserted in this order and deleted in the reverse one. Copies are fingerprinted in this order too.
 */
export const communicationTables: readonly CatalogueTable[] = [
  table('customers', {
    key: 'id',
    columns: 'id phone_e164 name company aliases_json first_seen_at last_seen_at created_source',
    times: 'first_seen_at last_seen_at',
  }),
  table('customer_merge_reports', {
    key: 'id',
    columns: 'id report_key report_json created_at',
    times: 'created_at',
  }),
  table('lane_rates', {
    key: 'id',
    columns: `
      id owner_user_id origin_port destination_port container_type rate currency unit valid_from valid_until
      updated_by updated_at`,
  }),
  table('workbench_client_tasks', {
    key: 'id',
    columns: `
      id owner_user_id contact_id conversation_id text done due_at created_at completed_at updated_at`,
  }),
  table('conversation_ai_summaries', {
    key: 'id',
    columns: `
      id owner_user_id conversation_id up_to_message_id up_to_occurred_at summary message_count created_at`,
  }),
  table('conversation_ai_state', {
    key: 'owner_user_id conversation_id',
    columns: `
      owner_user_id conversation_id language bilingual active_run_id latest_run_id result_json
      last_attempt_at updated_at`,
  }),
  table('conversation_ai_generations', {
    key: 'id',
    columns: `
      id owner_user_id conversation_id trigger_type status created_at completed_at elapsed_ms prompt_tokens
      completion_tokens inserted_at error_message context_hash`,
  }),
  table('workbench_documents', {
    key: 'id',
    columns: `
      id owner_user_id type number revision root_id parent_id quote_id contact_id conversation_id account_id
      payload_json private_json status message_id created_at deleted_at currency total issue_date valid_until
      row_json offer_json revisions_given`,
  }),
  table('workbench_document_sequences', {
    key: 'owner_user_id type issue_date',
    columns: 'owner_user_id type issue_date sequence',
  }),
  table('workbench_document_settings', {
    key: 'owner_user_id',
    columns: 'owner_user_id data_json updated_at',
  }),
  table('workbench_product_intakes', {
    key: 'id',
    columns: `
      id owner_user_id source_type source_name storage_key status data_json error warning created_at
      updated_at`,
  }),
  table('workbench_product_drafts', {
    key: 'id',
    columns: `
      id owner_user_id intake_id source_type source_name status data_json warning confirmed_product_id
      created_at updated_at`,
  }),
  table('exchange_rates', {
    key: 'owner_user_id base quote',
    columns: 'owner_user_id base quote rate source fetched_at manual_rate manual_updated_at',
  }),
  table('contact_avatar_cache', {
    key: 'owner_user_id account_id jid',
    columns: 'owner_user_id account_id jid storage_key checked_at',
  }),
  table('workbench_settings', {
    key: 'owner_user_id',
    columns: 'owner_user_id settings_json model_api_key_cipher created_at updated_at',
  }),
  table('workbench_products', {
    key: 'id',
    columns: 'id owner_user_id data_json created_at updated_at quantity_pricing_json',
  }),
  table('workbench_product_imports', {
    key: 'id',
    columns: `
      id owner_user_id source_type source_url file_name storage_key mime_type size_bytes status created_at`,
  }),
  table('automation_settings', {
    key: 'id',
    columns: `
      id analysis_interval_hours intelligence_mode intelligence_provider_id daily_todo_hour
      daily_todo_minute timezone enabled last_analysis_at next_analysis_at last_daily_todo_at
      next_daily_todo_at followup_sync_enabled followup_sync_hour followup_sync_minute last_followup_sync_at
      next_followup_sync_at last_run_status last_run_summary updated_at owner_user_id`,
    times: `
      last_analysis_at next_analysis_at last_daily_todo_at next_daily_todo_at last_followup_sync_at
      next_followup_sync_at updated_at`,
  }),
  table('followup_sync_runs', {
    key: 'id',
    columns: `
      id owner_user_id run_date trigger status timezone conversations_scanned message_count
      customers_matched activities_written leads_created leads_existing skipped ambiguous engine model
      notification_sent error summary started_at finished_at updated_at`,
    times: 'started_at finished_at updated_at',
  }),
  table('followup_sync_items', {
    key: 'id',
    columns: `
      id run_id owner_user_id conversation_key contact_name contact_phone kind status customer_id lead_id
      activity_id message_count summary error created_at`,
    times: 'created_at',
  }),
  table('automation_deliveries', {
    key: 'id',
    columns: `
      id owner_user_id followup_id run_date delivery_type created_at status attempts external_id last_error
      next_retry_at updated_at`,
    times: 'created_at next_retry_at updated_at',
  }),
  table('automation_runs', {
    key: 'id',
    columns: `
      id owner_user_id trigger status total_conversations processed_conversations analysis_updated
      todos_created notifications_sent skipped current_conversation error started_at finished_at updated_at`,
    times: 'started_at finished_at updated_at',
  }),
  table('channel_accounts', {
    key: 'id',
    columns: `
      id name provider phone avatar_url status purpose_label lead_types_json region priority risk_accepted
      last_connected_at last_event_at last_error qr_data_url created_at updated_at owner_user_id
      new_chats_locked_until`,
    times: 'last_connected_at last_event_at created_at updated_at',
  }),
  table('integration_preferences', {
    key: 'id',
    columns: 'id strategy default_provider updated_at',
    times: 'updated_at',
  }),
  table('meta_app_configs', {
    key: 'id',
    columns: `
      id name app_id app_secret_cipher app_secret_mask verify_token_digest verify_token_mask webhook_key
      created_at updated_at owner_user_id`,
    times: 'created_at updated_at',
  }),
  table('ai_provider_profiles', {
    key: 'id',
    columns: `
      id name kind base_url api_key_cipher api_key_mask model enabled last_test_status last_test_error
      created_at updated_at owner_user_id`,
    times: 'created_at updated_at',
  }),
  table('contacts', {
    key: 'id',
    columns: `
      id account_id provider_contact_id display_name alias phone avatar_url source origin customer_id
      last_seen_at created_at updated_at client_stage_override client_blocker company profile_name typed_name`,
    times: 'last_seen_at created_at updated_at',
  }),
  table('meta_account_credentials', {
    key: 'account_id',
    columns: `
      account_id app_config_id waba_id phone_number_id access_token_cipher access_token_mask
      graph_api_version display_phone_number verified_name quality_rating sending_enabled last_verified_at
      last_webhook_at last_error created_at updated_at`,
    times: 'last_verified_at last_webhook_at created_at updated_at',
  }),
  table('meta_webhook_events', {
    key: 'id',
    columns: `
      id app_config_id event_hash payload_cipher status attempts last_error received_at
      processing_started_at processed_at updated_at`,
    times: 'received_at processing_started_at processed_at updated_at',
  }),
  table('conversations', {
    key: 'id',
    columns: `
      id account_id contact_id provider_conversation_id unread_count last_message_at created_at updated_at
      next_action due_at next_action_status stage_override hidden_at archived_at imported`,
    times: 'last_message_at created_at updated_at hidden_at archived_at',
  }),
  table('conversation_analyses', {
    key: 'id',
    columns: `
      id conversation_id account_id status summary key_points_json traits_json buying_intent risk_level
      next_action source_message_count engine model prompt_version error generated_at updated_at`,
    times: 'generated_at updated_at',
  }),
  table('conversation_followups', {
    key: 'id',
    columns: `
      id conversation_id analysis_id source_key title reason priority due_at status
      evidence_message_ids_json created_at updated_at completed_at withdrawn_at`,
    times: 'due_at created_at updated_at completed_at withdrawn_at',
  }),
  table('conversation_trait_feedback', {
    key: 'id',
    columns: `
      id conversation_id trait_key trait_label verdict correction_text actor_user_id created_at updated_at`,
    times: 'created_at updated_at',
  }),
  table('provider_session_keys', {
    key: 'account_id key_type key_id',
    columns: 'account_id key_type key_id cipher_text updated_at',
    times: 'updated_at',
  }),
  table('channel_history_sync', {
    key: 'account_id',
    columns: 'account_id state_json',
  }),
  table('conversation_history_links', {
    key: 'id',
    columns: 'id account_id contact_id provider_conversation_id',
  }),
  table('hidden_addresses', { key: 'account_id address', columns: 'account_id address phone' }),
  table('messages', {
    key: 'id',
    columns: `
      id account_id conversation_id provider_message_id client_message_id direction message_type body status
      source_language occurred_at created_at media_file_name media_mime_type media_size_bytes
      media_storage_key media_expires_at revoked_at draft_source ai_draft_run_id imported import_sender
      sent_at local_unread`,
    times: 'occurred_at created_at media_expires_at revoked_at sent_at',
  }),
  table('translation_preferences', {
    key: 'id',
    columns: `
      id auto_translate target_language provider_id crm_auto_create show_translation_source updated_at`,
    times: 'updated_at',
  }),
  table('translations', {
    key: 'id',
    columns: `
      id message_id source_language target_language profile_id model trigger_type status translated_text
      edited_by_user error prompt_version token_usage created_at updated_at attempt_id`,
    times: 'created_at updated_at',
  }),
  table('routing_rules', {
    key: 'id',
    columns: `
      id name lead_type region preferred_account_id fallback_account_id priority enabled created_at
      updated_at owner_user_id`,
    times: 'created_at updated_at',
  }),
  table('crm_contacts', {
    key: 'id',
    columns: 'id phone name source source_contact_id created_at owner_user_id',
    times: 'created_at',
  }),
  table('media_retention_settings', {
    key: 'id',
    columns: 'id mode retention_days updated_at',
    times: 'updated_at',
  }),
  table('audit_logs', {
    key: 'id',
    columns: 'id action target_type target_id result details_json created_at',
    times: 'created_at',
  }),
  table('training_profiles', {
    key: 'id',
    columns: `
      id owner_user_id account_id name status engine model sample_count exchange_count conversation_count
      message_count languages_json tone summary guidelines_json signature_phrases_json guardrails_json
      examples_json source_from source_to error trained_at created_at updated_at hit_count last_hit_at
      input_fingerprint`,
    times: 'source_from source_to trained_at created_at updated_at last_hit_at',
  }),
  table('training_library_entries', {
    key: 'id',
    columns: `
      id owner_user_id account_id kind question answer tags_json languages_json priority enabled status
      source fingerprint hit_count created_at updated_at kb_id source_title source_anchor source_note
      verified adopted_count last_hit_at last_adopted_at`,
    times: 'created_at updated_at last_hit_at last_adopted_at',
  }),
  table('training_kb_subscriptions', {
    key: 'owner_user_id kb_id',
    columns: 'owner_user_id kb_id synced_at',
    times: 'synced_at',
  }),
  table('auto_chat_settings', {
    key: 'id',
    columns: `
      id owner_user_id account_id enabled mode engine profile_id provider_id cli_model cli_effort language
      tone daily_limit min_interval_minutes active_hours_start active_hours_end timezone
      escalate_keywords_json guardrails_json confidence_threshold last_run_at updated_at`,
    times: 'last_run_at updated_at',
  }),
  table('auto_chat_drafts', {
    key: 'id',
    columns: `
      id owner_user_id account_id conversation_id inbound_message_id inbound_body body edited status mode
      confidence reason engine model profile_id message_id error run_date created_at sent_at updated_at
      library_entry_ids_json`,
    times: 'created_at sent_at updated_at',
  }),
  table('ai_message_explanations', {
    key: 'id',
    columns: 'id owner_user_id message_id provider_id model question subtext caution created_at',
  }),
  table('knowledge_entries', {
    key: 'id',
    columns: 'id owner_user_id base_id kind data_json active favorite review_json created_at updated_at',
  }),
  table('knowledge_captures', {
    key: 'id',
    columns: 'id owner_user_id entry_id data_json undone created_at',
  }),
  table('knowledge_references', {
    key: 'id',
    columns: 'id owner_user_id entry_id run_id created_at',
  }),
  table('knowledge_owner_seeds', {
    key: 'owner_user_id',
    columns: 'owner_user_id version created_at',
  }),
  table('reception_settings', { key: 'owner_id', columns: 'owner_id data_json' }),
  table('reception_conversations', { key: 'id', columns: 'id owner_id account_id data_json' }),
  table('reception_jobs', {
    key: 'id',
    columns: 'id owner_id account_id conversation_id status budget_day updated_at data_json',
  }),
  table('customer_identity_pending', {
    key: 'contact_id',
    columns: 'contact_id raw_phone reason created_at updated_at',
    times: 'created_at updated_at',
  }),
  table('followup_events', {
    key: 'id',
    columns: `
      id customer_id account_id conversation_id kind result occurred_at source quote_id source_key
      created_at`,
    times: 'occurred_at created_at',
  }),
  table('customer_sales_records', {
    key: 'id',
    columns: 'id owner_user_id customer_id account_id conversation_id quote_id kind created_at',
  }),
  table('customer_sales_revisions', {
    key: 'id',
    columns: `
      id record_id owner_user_id version action feedback outcome amount currency note occurred_at reason
      actor_user_id created_at request_id request_json`,
  }),
  table('customer_requirements', {
    key: 'id',
    columns: 'id owner_user_id customer_id account_id conversation_id created_at',
  }),
  table('customer_requirement_revisions', {
    key: 'id',
    columns: `
      id record_id owner_user_id version action field value candidate_id source_json reason actor_user_id
      created_at request_id request_json`,
  }),
];

function table(name: string, text: { key: string; columns: string; times?: string }): CatalogueTable {
  return {
    name,
    primaryKey: words(text.key),
    columns: words(text.columns),
    temporalColumns: words(text.times ?? ''),
  };
}

function words(text: string): string[] {
  return text.split(/\s+/).filter(Boolean);
}
