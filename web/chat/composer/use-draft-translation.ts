import { queryOptions, skipToken, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { AnswerLanguage } from '../../../shared/translation/languages.ts';
import type { DraftTranslation as Answer } from '../../../shared/translation/translation-inputs.ts';
import type { Conversation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queries } from '../../api/query-table.ts';
import { isCutOff } from '../../api/repeatable-request.ts';
import { textInWriting, type WantedTranslation } from '../../sending/outbox.ts';
import { useOutbox } from '../../sending/use-outbox.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';

/** What the model is still working on. The signal of a query would end with the screen that shows it. */
const running = new WeakMap<WantedTranslation, AbortController>();

function translate(wanted: WantedTranslation): Promise<Answer> {
  const stop = new AbortController();
  running.set(wanted, stop);
  return apiClient.translateDraft(wanted, stop.signal);
}

/**
 * The unsent text in the customer's language, which is unknown until the server has said it. Once there is a translation, the
 * user says which of the two goes out.
 */
export function useDraftTranslation(
  conversation: Conversation,
  customerLanguage: AnswerLanguage | undefined,
) {
  const { outbox, ...state } = useOutbox(conversation);
  const { translationProviderId: providerId, open: openModels } = useModelReadiness();
  const [chosenLanguage, chooseLanguage] = useState<AnswerLanguage>();
  const [isOriginalChosen, setIsOriginalChosen] = useState(false);
  /** Of the text in the field, after a translation took its place. */
  const [sendLanguage, setSendLanguage] = useState<AnswerLanguage>();
  const queryOf = (wanted?: WantedTranslation) =>
    queryOptions<Answer>({
      queryKey: [...queries.draftTranslations.queryKey, conversation.id, wanted],
      queryFn: wanted ? () => translate(wanted) : skipToken,
      staleTime: Number.POSITIVE_INFINITY,
      // The user may come back hours later.
      gcTime: Number.POSITIVE_INFINITY,
      retry: (_, error) => isCutOff(error),
    });
  const draft = textInWriting(state).trim();
  const request = draft ? state.translation : undefined;
  const answer = useQuery<Answer>({ ...queryOf(request), enabled: false });

  function ask(wanted: WantedTranslation): void {
    close();
    outbox.wantTranslation(wanted);
    queryClient.prefetchQuery(queryOf(wanted));
  }

  function close(): void {
    outbox.wantTranslation(undefined);
    // A browser has few connections. An abort without a reason makes an error that keeps the whole chat in memory.
    if (request) running.get(request)?.abort('closed');
  }

  // The customer may write in another language meanwhile: without the translation, Enter would send the original.
  const knownLanguage = chosenLanguage ?? request?.targetLanguage ?? customerLanguage;
  const language = knownLanguage ?? 'en';
  // One that was edited since is still wanted in the customer's language, and not translated yet.
  const isSameText = request?.text === draft;
  const isCurrent = isSameText && request?.targetLanguage === language && request.providerId === providerId;
  const preview = isCurrent ? answer.data?.text : undefined;
  const isTranslating = isSameText && answer.isFetching;
  const isChoice = request !== undefined && !isTranslating;

  return {
    language,
    isLanguageKnown: knownLanguage !== undefined,
    chooseLanguage,
    sendLanguage,
    preview,
    error: isCurrent ? answer.error?.message : undefined,
    isTranslating,
    /** There is a translation of this text, or one was wanted and is still missing. */
    isChoice,
    isOriginalChosen,
    /** Nothing may be sent before the user has chosen: who wanted a translation would send what the customer can't read. */
    isChoiceOpen: isChoice && !isOriginalChosen,
    translate() {
      setIsOriginalChosen(false);
      if (!providerId) return openModels();
      ask({ text: draft, targetLanguage: language, providerId });
    },
    take() {
      if (preview === undefined) return;
      outbox.rewrite(preview);
      setIsOriginalChosen(false);
      setSendLanguage(language);
      close();
    },
    chooseOriginal: () => setIsOriginalChosen(true),
    /** The user has typed. Who begins another text, or has chosen the original, wants no translation any more. */
    changed(typed: string) {
      if (request && (isOriginalChosen || !isEdit(draft, textInWriting(outbox.read()).trim()))) close();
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

/** Something of the text still stands at its beginning or at its end. */
function isEdit(before: string, after: string): boolean {
  return after !== '' && (before.at(0) === after.at(0) || before.at(-1) === after.at(-1));
}

export type DraftTranslation = ReturnType<typeof useDraftTranslation>;
