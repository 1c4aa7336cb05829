import { detectLanguage } from '../../../shared/translation/detect-language.ts';
import type { Message, Translation } from '../../../shared/types.ts';

/** What the user reads messages in, and who translates them. */
export interface TranslationTarget {
  targetLanguage: string;
  providerId: string | undefined;
  /** What the provider works with now; unknown until the models are read, and when there is none. */
  model: string | undefined;
}

export function needsTranslation({ revokedAt, messageType, body }: Message, targetLanguage: string): boolean {
  const isText = !revokedAt && messageType === 'text' && /\p{Letter}/u.test(body);
  return isText && detectLanguage(body) !== targetLanguage.split('-')[0]?.toLowerCase();
}

/**
 * The best of the translations that came with a message: the user's own version, whichever service it began with, else
 * the one of the current model. Without a model whatever was translated stays readable.
 */
export function knownTranslation(
  { translations, direction, messageType }: Message,
  { targetLanguage, providerId, model }: TranslationTarget,
): Translation | undefined {
  const isIncomingText = direction === 'inbound' && messageType === 'text';
  const fitting = translations
    .filter((translation) => translation.targetLanguage === targetLanguage)
    .filter(({ trigger }) => isIncomingText || trigger === 'manual')
    .filter(({ editedByUser, profileId }) => editedByUser || !model || profileId === providerId)
    // The newest first.
    .toReversed();
  const [corrected] = fitting
    .filter(({ editedByUser }) => editedByUser)
    .toSorted((one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt));
  return corrected ?? fitting.find((made) => (model ? made.model === model : made.status === 'translated'));
}
