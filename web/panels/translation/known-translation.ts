import { isWritten } from '../../../shared/messages/own-words.ts';
import { sourceLanguageFor } from '../../../shared/translation/detect-language.ts';
import type { Message, Translation } from '../../../shared/types.ts';

/** What the user reads messages in, and who translates them. */
export interface TranslationTarget {
  targetLanguage: string;
  providerId: string | undefined;
  /** What the provider works with now; unknown until the models are read, and when there is none. */
  model: string | undefined;
}

export function needsTranslation(message: Message, targetLanguage: string): boolean {
  const { revokedAt, body } = message;
  const isText = !revokedAt && isWritten(message) && /\p{Letter}/u.test(body);
  return isText && !targetLanguage.toLowerCase().startsWith(sourceLanguageFor(targetLanguage, body));
}

/**
 * The best of the translations that came with a message: the user's own version, whichever service it began with, else
 * the one of the current model. Without a model whatever was translated stays readable.
 */
export function knownTranslation(
  message: Message,
  { targetLanguage, providerId, model }: TranslationTarget,
): Translation | undefined {
  const isIncomingText = message.direction === 'inbound' && isWritten(message);
  const fitting = message.translations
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
