import type { DraftTranslation } from '../../../shared/translation/translation-inputs.ts';
import type { TranslationPreferencePatch } from '../../../shared/translation/translation-preference.ts';
import type { Translation, TranslationPreference } from '../../../shared/types.ts';
import { request, withJson } from '../request.ts';

interface Translator {
  targetLanguage: string;
  providerId: string;
}

export const translationRoutes = {
  /** Gives nothing for a message that needs no translation. */
  translateMessage: (id: string, input: Translator, signal: AbortSignal) =>
    request<Translation | undefined>(`/v1/messages/${id}/translations`, {
      ...withJson('POST', input),
      signal,
    }),
  editTranslation: (messageId: string, id: string, translatedText: string) =>
    request<Translation>(
      `/v1/messages/${messageId}/translations/${id}`,
      withJson('PATCH', { translatedText }),
    ),
  translateDraft: (input: Translator & { text: string }, signal: AbortSignal) =>
    request<DraftTranslation>('/v1/translation/draft', { ...withJson('POST', input), signal }),
  translationPreference: () => request<TranslationPreference>('/v1/translation/preferences'),
  updateTranslationPreference: (input: TranslationPreferencePatch) =>
    request<TranslationPreference>('/v1/translation/preferences', withJson('PUT', input)),
};
