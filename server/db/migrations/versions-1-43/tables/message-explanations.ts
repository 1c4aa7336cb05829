/** A row without a question is the claim of the process that is producing the explanation; the unique key grants it. */
export const messageExplanationSchema = `CREATE TABLE IF NOT EXISTS ai_message_explanations (
  id VARCHAR(36) PRIMARY KEY,
  owner_user_id VARCHAR(191) NOT NULL,
  message_id VARCHAR(191) NOT NULL,
  provider_id VARCHAR(191) NOT NULL,
  model VARCHAR(191) NOT NULL,
  question VARCHAR(100) NOT NULL,
  subtext VARCHAR(100) NOT NULL,
  caution VARCHAR(120) NOT NULL,
  created_at VARCHAR(32) NOT NULL,
  CONSTRAINT explanation_message_fk FOREIGN KEY (message_id) REFERENCES messages (id) ON DELETE CASCADE,
  CONSTRAINT explanation_provider_fk FOREIGN KEY (provider_id)
    REFERENCES ai_provider_profiles (id) ON DELETE CASCADE,
  CONSTRAINT explanation_owner_message_model_unique UNIQUE (owner_user_id, message_id, provider_id, model)
);`;
