import { randomUUID } from 'node:crypto';
import type { AutoChatSettingsInput } from '../../../shared/auto-chat/auto-chat-schemas.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { AutoChatSettings, autoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { Repository } from '../../db/repository.ts';
import type { trainingProfiles } from '../../db/training/training-profiles.ts';
import { sanitizeCliEffort, sanitizeCliModel } from '../agent-cli/allowed-values.ts';
import type { CliEngine } from '../agent-cli/cli-engine.ts';
import { DEFAULT_GUARDRAILS } from '../training/style-rules.ts';

export interface SettingsNeeds {
  repository: Pick<Repository, 'getAccount' | 'getAiProfile'>;
  settings: BoundStore<typeof autoChatSettings>;
  profiles: Pick<BoundStore<typeof trainingProfiles>, 'getTrainingProfile'>;
  agent: Pick<CliEngine, 'status'>;
}

/** What hands a chat to a person, unless the owner names other words. */
const DEFAULT_ESCALATE_KEYWORDS = [
  ...['投诉', '退款', '律师', '法务', '起诉', '假冒', '假货', '骗子'],
  ...['complaint', 'refund', 'lawyer', 'lawsuit', 'legal', 'fraud', 'scam'],
];

/** What holds for the account, with the rules that stand in for empty lists. */
export async function resolveSettings(
  { settings }: Pick<SettingsNeeds, 'settings'>,
  owner: string,
  accountId?: string | null,
): Promise<AutoChatSettings> {
  const stored = await settings.getAutoChatSettings(owner, accountId);
  const orElse = (list: string[], standard: string[]) => (list.length > 0 ? list : standard);
  return {
    ...stored,
    guardrails: orElse(stored.guardrails, DEFAULT_GUARDRAILS),
    escalateKeywords: orElse(stored.escalateKeywords, DEFAULT_ESCALATE_KEYWORDS),
  };
}

/** An account without settings of its own gets a copy of the owner's, with what is new. */
export async function updateSettings(
  needs: SettingsNeeds,
  owner: string,
  input: AutoChatSettingsInput,
): Promise<AutoChatSettings> {
  const { accountId, enabled, mode, cliModel, cliEffort, ...given } = input;
  const current = await needs.settings.getAutoChatSettings(owner, accountId);
  const next = { ...current, ...withoutUndefined(given) };
  await checkChoices(needs, owner, input, current, next);
  const asked = accountId ?? null;
  return needs.settings.saveAutoChatSettings({
    ...next,
    id: current.accountId === asked ? current.id : randomUUID(),
    accountId: accountId === undefined ? current.accountId : accountId,
    enabled,
    mode: enabled ? mode : 'off',
    // Blank means the agent's own default; a name that it doesn't know changes nothing.
    cliModel: cliModel === '' ? '' : sanitizeCliModel(cliModel) || current.cliModel,
    cliEffort: cliEffort === '' ? '' : sanitizeCliEffort(cliEffort) || current.cliEffort,
  });
}

async function checkChoices(
  { repository, profiles, agent }: SettingsNeeds,
  owner: string,
  { accountId, profileId, providerId, engine, enabled, mode }: AutoChatSettingsInput,
  current: AutoChatSettings,
  next: Pick<AutoChatSettings, 'engine' | 'providerId'>,
): Promise<void> {
  if (profileId) {
    const profile = await profiles.getTrainingProfile(owner, profileId);
    if (!profile) throw new DomainError('TRAINING_PROFILE_NOT_FOUND', 404, '训练档案不存在');
    if (profile.status !== 'ready') {
      throw new DomainError('TRAINING_PROFILE_EMPTY', 409, '该训练档案还没有可用的话术样本，请重新训练');
    }
  }
  if (providerId && !(await repository.getAiProfile(owner, providerId))) {
    throw new DomainError('AI_PROVIDER_NOT_FOUND', 404, 'AI Provider 不存在或已停用');
  }
  if (mode !== 'off' && !(profileId ?? current.profileId)) {
    throw new DomainError('TRAINING_PROFILE_REQUIRED', 409, '开启自动聊前需要先选择一份训练档案');
  }
  if (accountId && !(await repository.getAccount(owner, accountId))) {
    throw new DomainError('ACCOUNT_NOT_FOUND', 404, '账号不存在');
  }
  if (next.engine === 'ai' && !next.providerId && enabled && mode !== 'off') {
    throw new DomainError('AI_PROVIDER_REQUIRED', 409, '引擎选择「AI Provider」时必须先选一个 Provider');
  }
  // Only the choice itself asks for the agent: limits can be changed while it is away.
  if (engine !== 'cli' || current.engine === 'cli') return;
  const { available, reason } = await agent.status();
  if (!available) {
    throw new DomainError('CLI_ENGINE_UNAVAILABLE', 409, `本机 CLI 当前不可用：${reason || '探测未通过'}`);
  }
}

function withoutUndefined<Values extends object>(values: Values) {
  const given = Object.entries(values).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as { [Name in keyof Values]?: Exclude<Values[Name], undefined> };
}
