import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { PublishToOwner } from '../../../shared/realtime-event.ts';
import type { TranslationPreferencePatch } from '../../../shared/translation/translation-preference.ts';
import type { TranslationPreference } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';

/** Changes how the owner's messages are translated; by themselves only once there is a model that can do it. */
export async function changeTranslationPreference(
  { repository, publishToOwner }: { repository: Repository; publishToOwner: PublishToOwner },
  owner: string,
  patch: TranslationPreferencePatch,
): Promise<TranslationPreference> {
  if (patch.providerId && !(await repository.getAiProfile(owner, patch.providerId))) {
    throw new DomainError('AI_PROVIDER_NOT_FOUND', 404, 'AI Provider not found');
  }
  const { autoTranslate, providerId } = { ...(await repository.getTranslationPreference(owner)), ...patch };
  if (autoTranslate && !providerId && !(await repository.defaultAiProviderId(owner))) {
    throw new DomainError('AI_PROVIDER_REQUIRED', 409, AI_MODEL_REQUIRED);
  }
  const preference = await repository.updateTranslationPreference(patch, owner);
  publishToOwner(owner, 'translation.preference.changed', preference);
  return preference;
}
