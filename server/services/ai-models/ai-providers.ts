import type { AiProfile } from '../../../shared/ai-models/ai-profile.ts';
import type {
  ModelCredentials,
  ModelEdit,
  ModelSetup,
  ModelTestResult,
  NewModel,
} from '../../../shared/ai-models/model-inputs.ts';
import { isSameService } from '../../../shared/ai-models/model-service.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { PublishToOwner } from '../../../shared/realtime-event.ts';
import { type AiProfileSecret, withoutKey } from '../../db/ai-models/ai-profiles.ts';
import type { Repository } from '../../db/repository.ts';
import type { EncryptionService } from '../../security/encryption.ts';
import { secretMask } from '../../security/secret-mask.ts';
import { type ProviderTestReceipts, probeProvider } from './provider-probe.ts';

// What owners do with their model services.

export interface AiProviderNeeds {
  config: { allowPrivateAiEndpoints: boolean };
  repository: Repository;
  encryption: EncryptionService;
  publishToOwner: PublishToOwner;
}

/** Each window names the model that it has translated by: one that is out of date would have all translated twice. */
async function tellWindows(
  { repository, publishToOwner }: Pick<AiProviderNeeds, 'repository' | 'publishToOwner'>,
  owner: string,
): Promise<void> {
  const preference = await repository.getTranslationPreference(owner);
  publishToOwner(owner, 'translation.preference.changed', preference);
}

/** Tries credentials that are not stored. Only a passed test gives the receipt that a setup asks for. */
export async function testCredentials(
  needs: AiProviderNeeds,
  receipts: ProviderTestReceipts,
  owner: string,
  credentials: ModelCredentials,
): Promise<ModelTestResult> {
  const { baseUrl, apiKey, model } = credentials;
  const apiKeyCipher = needs.encryption.encrypt(apiKey);
  const result = await probeProvider(needs, { baseUrl, apiKeyCipher, model }, owner);
  return result.ok ? { ok: true, receipt: receipts.issue(owner, credentials) } : result;
}

/** Stores what has just passed its test, and makes it the owner's default. */
export async function setUpProvider(
  needs: AiProviderNeeds,
  receipts: ProviderTestReceipts,
  owner: string,
  { name, receipt, ...credentials }: ModelSetup,
): Promise<AiProfile> {
  if (!receipts.redeem(owner, receipt, credentials)) {
    throw new DomainError('AI_TEST_REQUIRED', 422, '配置已变更或测试已过期，请重新测试连接');
  }
  const { repository } = needs;
  const { id } = await addProvider(needs, owner, { name, ...credentials });
  await repository.updateAiProfileTest(id, 'success', null);
  await repository.saveDefaultAiProvider(owner, id);
  await tellWindows(needs, owner);
  return withoutKey(await ownProvider(needs, owner, id, '模型不存在或无权修改'));
}

export async function addProvider(
  { repository, encryption }: AiProviderNeeds,
  owner: string,
  { apiKey, ...input }: NewModel,
): Promise<AiProfile> {
  const key = sealedKey(encryption, apiKey);
  return withoutKey(
    await repository.createAiProfile({ ...input, ...key, kind: 'openai', ownerUserId: owner }),
  );
}

export async function editProvider(
  needs: AiProviderNeeds,
  owner: string,
  id: string,
  { apiKey, ...input }: ModelEdit,
): Promise<AiProfile> {
  const stored = await ownProvider(needs, owner, id, '模型不存在或无权修改');
  if (!apiKey && !isSameService(stored.baseUrl ?? '', input.baseUrl)) {
    throw new DomainError('AI_KEY_REQUIRED', 422, '已保存的密钥只用于原来的服务地址，请填写新地址的 API Key');
  }
  const key = apiKey ? sealedKey(needs.encryption, apiKey) : stored;
  const { apiKeyCipher, apiKeyMask } = key;
  const edited = await needs.repository.editAiProfile(owner, id, { ...input, apiKeyCipher, apiKeyMask });
  if (!edited) throw notFound('模型不存在或无权修改');
  await tellWindows(needs, owner);
  return edited;
}

/** Tries a stored model service and notes the outcome on it. */
export async function testProvider(
  needs: AiProviderNeeds,
  owner: string,
  id: string,
): Promise<ModelTestResult> {
  const tested = await ownProvider(needs, owner, id, '模型不存在或尚未填写密钥');
  const { baseUrl, apiKeyCipher, model } = tested;
  if (!baseUrl || !apiKeyCipher) throw notFound('模型不存在或尚未填写密钥');
  const result = await probeProvider(needs, { baseUrl, apiKeyCipher, model }, owner);
  const current = await needs.repository.getAiProfile(owner, id);
  // Edited in another window meanwhile, it still waits for its own test.
  const isEdited = (['baseUrl', 'apiKeyCipher', 'model'] as const).some(
    (field) => current?.[field] !== tested[field],
  );
  if (isEdited) return result;
  await needs.repository.updateAiProfileTest(
    id,
    result.ok ? 'success' : 'failed',
    result.ok ? null : result.error,
  );
  return result;
}

export async function chooseDefaultProvider(
  needs: AiProviderNeeds,
  owner: string,
  id: string,
): Promise<void> {
  const { kind, baseUrl } = await ownProvider(needs, owner, id, '请选择可用的聊天模型');
  if (kind !== 'openai' || !baseUrl) throw notFound('请选择可用的聊天模型');
  await needs.repository.saveDefaultAiProvider(owner, id);
  await tellWindows(needs, owner);
}

/** Translation then goes back to the owner's default model. */
export async function deleteProvider(
  needs: Pick<AiProviderNeeds, 'repository' | 'publishToOwner'>,
  owner: string,
  id: string,
): Promise<void> {
  const { repository } = needs;
  if (!(await repository.getAiProfile(owner, id))) throw notFound('AI Provider not found');
  const { providerId } = await repository.getTranslationPreference(owner);
  const wasDefault = providerId === id;
  if (wasDefault) await repository.updateTranslationPreference({ providerId: null }, owner);
  if (!(await repository.deleteAiProfile(owner, id))) throw notFound('AI Provider not found');
  await tellWindows(needs, owner);
  await repository.audit('ai.provider.deleted', 'ai_provider', id, 'success', { wasDefault });
}

async function ownProvider(
  { repository }: AiProviderNeeds,
  owner: string,
  id: string,
  refusal: string,
): Promise<AiProfileSecret> {
  const profile = await repository.getAiProfile(owner, id);
  if (!profile) throw notFound(refusal);
  return profile;
}

function notFound(message: string): DomainError {
  return new DomainError('AI_PROVIDER_NOT_FOUND', 404, message);
}

function sealedKey(encryption: EncryptionService, apiKey: string) {
  return { apiKeyCipher: encryption.encrypt(apiKey), apiKeyMask: secretMask(apiKey) };
}
