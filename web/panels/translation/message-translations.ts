import type { QueryKey } from '@tanstack/react-query';
import { AI_MODEL_REQUIRED } from '../../../shared/ai-models/model-presets.ts';
import { languages } from '../../../shared/translation/languages.ts';
import { TRANSLATION_LEASE_MS } from '../../../shared/translation/translation-lease.ts';
import type { Message, Translation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { failureWords } from '../../api/refusal-words.ts';
import { isCutOff } from '../../api/repeatable-request.ts';
import { withTranslation } from '../../api/told-records.ts';
import { knownTranslation, type TranslationTarget } from './known-translation.ts';

// The page's translations rest in its query cache, each under everything that would make it another one.

const KEPT_MS = 30 * 60_000;

type ShownTranslation =
  | { status: 'translated'; translation: Translation }
  | { status: 'pending' }
  | { status: 'failed'; error: string }
  /** The server found nothing to translate. */
  | { status: 'unneeded' };

export function translationKey({ accountId, body, id }: Message, target: TranslationTarget) {
  const { targetLanguage, providerId = '', model = '' } = target;
  const { queryKey } = queries.messageTranslations;
  return [...queryKey, accountId, body, targetLanguage, providerId, id, model] as const;
}

/**
 * Asks once for all who want it. What comes of it, a failure too, shows below the message. Says whether something did: a
 * restart may have cut the request off, or the work of somebody else.
 */
export async function requestTranslation(
  message: Message,
  target: TranslationTarget,
  automatic?: true,
): Promise<boolean> {
  const { targetLanguage, providerId } = target;
  const queryKey = translationKey(message, target);
  await queryClient.prefetchQuery({
    queryKey,
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: KEPT_MS,
    retry: false,
    async queryFn({ signal }) {
      if (!providerId) throw new Error(AI_MODEL_REQUIRED);
      // One that the list lacks can only be the user's preference, which holds where none is named.
      const listed = languages.find(({ value }) => value === targetLanguage);
      const input = { targetLanguage: listed?.value, providerId, automatic };
      const translation = await apiClient.translateMessage(message.id, input, signal);
      if (translation?.status === 'failed') throw new Error(failureText(translation));
      if (translation) keepWithMessage(message, translation);
      // The cache takes no "nothing".
      return translation ?? null;
    },
  });
  // Somebody else is at it: the message will bring the outcome, and what is kept here would hide it.
  const { data, error } = queryClient.getQueryState<Translation | null>(queryKey) ?? {};
  const isPending = data?.status === 'pending';
  if (isPending) queryClient.removeQueries({ queryKey, exact: true });
  return !isPending && !isCutOff(error);
}

/**
 * Ends the requests for which the page still waits, of one key or all. The server goes on, and the message brings the
 * outcome. A browser has few connections: while a model hangs, the user's own message would find none.
 */
export function stopWaiting(queryKey: QueryKey = queryKeys.messageTranslations): void {
  queryClient.removeQueries({ queryKey, fetchStatus: 'fetching' });
}

/** Shows a translation that was saved elsewhere at once. */
export function acceptTranslation(message: Message, translation: Translation): void {
  const { targetLanguage, profileId: providerId, model } = translation;
  queryClient.setQueryData(translationKey(message, { targetLanguage, providerId, model }), translation);
  keepWithMessage(message, translation);
}

function keepWithMessage({ conversationId }: Message, translation: Translation): void {
  queryClient.setQueryData(
    queryKeys.messages(conversationId),
    (messages) => messages && withTranslation(messages, translation),
  );
}

export function shownTranslation(message: Message, target: TranslationTarget): ShownTranslation | undefined {
  const state = queryClient.getQueryState<Translation | null>(translationKey(message, target));
  const asked = state?.data;
  const known = knownTranslation(message, target);
  const isNewer = asked?.editedByUser && known && asked.updatedAt > known.updatedAt;
  if (known?.editedByUser && !isNewer) return { status: 'translated', translation: known };
  if (asked?.status === 'translated') return { status: 'translated', translation: asked };
  // Also after a failed request: perhaps only the answer was lost on its way.
  if (known?.status === 'translated') return { status: 'translated', translation: known };
  if (state?.fetchStatus === 'fetching') return { status: 'pending' };
  if (state?.error) return { status: 'failed', error: state.error.message };
  if (asked === null) return { status: 'unneeded' };
  return known && unfinishedState(known);
}

function unfinishedState(translation: Translation): ShownTranslation | undefined {
  if (translation.status === 'failed') return { status: 'failed', error: failureText(translation) };
  // A server that was ended in the middle never finishes.
  const isRunning = Date.now() - Date.parse(translation.updatedAt) < TRANSLATION_LEASE_MS;
  return isRunning ? { status: 'pending' } : undefined;
}

function failureText({ error }: Translation): string {
  return error ? `翻译失败：${failureWords(error)}` : '翻译失败';
}
