import { loadConfig } from '../config.ts';
import { automationSettings } from '../db/automation/automation-settings.ts';
import { bindStores } from '../db/bind-stores.ts';
import { analysedMessages } from '../db/intelligence/analysed-messages.ts';
import { migrate } from '../db/migrations/migrate.ts';
import { Repository } from '../db/repository.ts';
import { seedInboundScenario } from '../db/seeding/inbound-scenario.ts';
import { workbenchRepository } from '../db/settings/workbench-repository.ts';
import { ConversationIntelligenceService } from '../services/intelligence/intelligence-service.ts';
import { customerLanguageOf } from '../services/translation/customer-language.ts';
import { runCommand, withDatabase } from './run-command.ts';

await runCommand(async () => {
  const config = loadConfig();
  if (config.nodeEnv === 'production') throw new Error('UX scenario is disabled in production');
  const result = await withDatabase(config, async (database) => {
    await migrate(database);
    const repository = new Repository(database);
    const { owner, conversation } = await seedInboundScenario(repository);
    const intelligence = new ConversationIntelligenceService({
      repository,
      workbench: workbenchRepository(database),
      messages: bindStores(database, analysedMessages),
      automation: bindStores(database, automationSettings),
      customerLanguage: customerLanguageOf(database),
      publish() {},
      now: () => Date.now(),
    });
    const { followups } = await intelligence.analyzeConversation(owner, conversation.id);
    const { accountId, id: conversationId, contactId } = conversation;
    return { accountId, conversationId, contactId, followups: followups.length };
  });
  return JSON.stringify(result, null, 2);
});
