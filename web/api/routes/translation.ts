import type {
  DraftTranslation,
  draftTranslationSchema,
  messageTranslationSchema,
  translationCorrectionSchema,
} from '../../../shared/translation/translation-inputs.ts';
import type {
  TranslationPreferencePatch,
  translationPreferencePatchSchema,
} from '../../../shared/translation/translation-preference.ts';
import type { Translation, TranslationPreference } from '../../../shared/types.ts';
import type { Choice, Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

export const translationRoutes = {
  /** Gives nothing for a message that needs no translation. */
  translateMessage: (id: string, input: InputOf<typeof messageTranslationSchema>, signal: AbortSignal) =>
    request<Translation | undefined>(`/v1/messages/${id}/translations`, {
      ...withJson('POST', input),
      signal,
    }),
  editTranslation: (
    messageId: string,
    id: string,
    text: Merged<InputOf<typeof translationCorrectionSchema>>,
  ) => request<Translation>(`/v1/messages/${messageId}/translations/${id}`, withJson('PATCH', text)),
  translateDraft: (input: InputOf<typeof draftTranslationSchema>, signal: AbortSignal) =>
    request<DraftTranslation>('/v1/translation/draft', { ...withJson('POST', input), signal }),
  translationPreference: () => request<TranslationPreference>('/v1/translation/preferences'),
  updateTranslationPreference: (choice: Choice<TranslationPreferencePatch>) =>
    request<TranslationPreference>(
      '/v1/translation/preferences',
      withJson<typeof translationPreferencePatchSchema>('PUT', choice),
    ),
};
