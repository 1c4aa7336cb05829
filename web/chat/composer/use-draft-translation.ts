import { hashKey, queryOptions, skipToken, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { AnswerLanguage } from '../../../shared/translation/languages.ts';
import type { DraftTranslation as Answer } from '../../../shared/translation/translation-inputs.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queries } from '../../api/query-table.ts';
import { isCutOff } from '../../api/repeatable-request.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';

interface DraftRequest {
  text: string;
  targetLanguage: AnswerLanguage;
  providerId: string;
}

/**
 * By conversation: the unsent text whose translation was asked for last. Who looks into another conversation comes back
 * to the same choice, also while the model still works: Enter alone never sends the original.
 */
const openRequests = new Map<string, DraftRequest>();

/** What the model is still working on. The signal of a query would end with the screen that shows it. */
const running = new WeakMap<DraftRequest, AbortController>();

function translate(wanted: DraftRequest): Promise<Answer> {
  const stop = new AbortController();
  running.set(wanted, stop);
  return apiClient.translateDraft(wanted, stop.signal);
}

/** A browser has few connections. Another conversation may wait for the same text. */
function stopUnlessWanted(request: DraftRequest): void {
  const isWanted = [...openRequests.values()].some((other) => hashKey([other]) === hashKey([request]));
  if (!isWanted) running.get(request)?.abort();
}

interface DraftTranslationNeeds {
  accountId: string;
  conversationId: string;
  /** The unsent text. */
  text: string;
  /** What the customer reads; nothing until the server has said it. */
  customerLanguage: AnswerLanguage | undefined;
  /** Puts a text in the place of the unsent one. */
  onTake: (text: string) => void;
}

/** The unsent text in the customer's language. Once there is a translation, the user says which of the two goes out. */
export function useDraftTranslation({
  accountId,
  conversationId,
  text,
  customerLanguage,
  onTake,
}: DraftTranslationNeeds) {
  const { translationProviderId: providerId, open: openModels } = useModelReadiness();
  const [chosenLanguage, chooseLanguage] = useState<AnswerLanguage>();
  const [isOriginalChosen, setIsOriginalChosen] = useState(false);
  /** Of the text in the field, after a translation took its place. */
  const [sendLanguage, setSendLanguage] = useState<AnswerLanguage>();
  const [request, setRequest] = useState(() => openRequests.get(conversationId));
  const queryOf = (wanted?: DraftRequest) =>
    queryOptions<Answer>({
      queryKey: [...queries.draftTranslations.queryKey, accountId, wanted],
      queryFn: wanted ? () => translate(wanted) : skipToken,
      staleTime: Number.POSITIVE_INFINITY,
      // The user may come back hours later.
      gcTime: Number.POSITIVE_INFINITY,
      retry: (_, error) => isCutOff(error),
    });
  const answer = useQuery<Answer>({ ...queryOf(request), enabled: false });
  const draft = text.trim();

  function ask(wanted: DraftRequest): void {
    close();
    openRequests.set(conversationId, wanted);
    setRequest(wanted);
    queryClient.prefetchQuery(queryOf(wanted));
  }

  function close(): void {
    openRequests.delete(conversationId);
    setRequest(undefined);
    if (request) stopUnlessWanted(request);
  }

  // What was asked for another text says nothing about this one.
  const asked = request?.text === draft ? request : undefined;
  // The customer may write in another language meanwhile: without the translation, Enter would send the original.
  const knownLanguage = chosenLanguage ?? asked?.targetLanguage ?? customerLanguage;
  const language = knownLanguage ?? 'en';
  const isCurrent = asked?.targetLanguage === language && asked.providerId === providerId;
  const preview = isCurrent ? answer.data?.text : undefined;
  const isTranslating = asked !== undefined && answer.isFetching;

  return {
    language,
    isLanguageKnown: knownLanguage !== undefined,
    chooseLanguage,
    sendLanguage,
    preview,
    error: isCurrent ? answer.error?.message : undefined,
    isTranslating,
    /** There is a translation of this text, or one was wanted and is still missing. */
    isChoice: asked !== undefined && !isTranslating,
    isOriginalChosen,
    /** Nothing may be sent before the user has chosen: who wanted a translation would send what the customer can't read. */
    isChoiceOpen: asked !== undefined && !isTranslating && !isOriginalChosen,
    translate() {
      setIsOriginalChosen(false);
      if (!providerId) return openModels();
      ask({ text: draft, targetLanguage: language, providerId });
    },
    take() {
      if (preview === undefined) return;
      onTake(preview);
      setIsOriginalChosen(false);
      setSendLanguage(language);
      close();
    },
    chooseOriginal: () => setIsOriginalChosen(true),
    /** The text has changed: the choice is open again. */
    changed(typed: string) {
      setIsOriginalChosen(false);
      if (!typed.trim()) setSendLanguage(undefined);
    },
    /** For the next text. */
    forget() {
      setIsOriginalChosen(false);
      setSendLanguage(undefined);
      close();
    },
  };
}

export type DraftTranslation = ReturnType<typeof useDraftTranslation>;
