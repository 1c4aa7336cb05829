import { useMutation } from '@tanstack/react-query';
import { useEffectEvent, useLayoutEffect, useState } from 'react';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';

const KEPT_MS = 30 * 60_000;

interface DraftRequest {
  text: string;
  targetLanguage: string;
  providerId: string;
}

/** By conversation: the unsent text that was translated last, and is neither replaced nor sent. */
const openRequests = new Map<string, DraftRequest>();

interface DraftTranslationNeeds {
  accountId: string;
  conversationId: string;
  /** The unsent text. */
  text: string;
  /** What the customer writes in, as far as it is known. */
  customerLanguage: string | undefined;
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
  const [chosenLanguage, chooseLanguage] = useState<string>();
  const [isOriginalChosen, setIsOriginalChosen] = useState(false);
  /** Of the text in the field, after a translation took its place. */
  const [sendLanguage, setSendLanguage] = useState<string>();
  const draft = text.trim();

  const keyOf = (request: DraftRequest) => [...queryKeys.draftTranslations, accountId, request];
  const translation = useMutation({
    mutationFn: (request: DraftRequest) =>
      queryClient.fetchQuery({
        queryKey: keyOf(request),
        queryFn: () => apiClient.translateDraft(request),
        staleTime: Number.POSITIVE_INFINITY,
        gcTime: KEPT_MS,
        retry: false,
      }),
  });
  // Who looks into another conversation comes back to the same choice: Enter alone never sends the original.
  const resume = useEffectEvent(() => {
    const request = openRequests.get(conversationId);
    if (request?.text === draft && queryClient.getQueryData(keyOf(request))) translation.mutate(request);
  });
  useLayoutEffect(() => resume(), []);

  // What was asked for another text says nothing about this one.
  const asked = translation.variables?.text === draft ? translation.variables : undefined;
  // The customer may write in another language meanwhile: without the translation, Enter would send the original.
  const language = chosenLanguage ?? asked?.targetLanguage ?? customerLanguage ?? 'en';
  const isCurrent = asked?.targetLanguage === language && asked.providerId === providerId;
  const preview = isCurrent ? translation.data?.text : undefined;

  return {
    language,
    chooseLanguage,
    sendLanguage,
    preview,
    error: isCurrent ? translation.error?.message : undefined,
    isTranslating: translation.isPending,
    isOriginalChosen,
    /** Nothing may be sent before the user has chosen. */
    isChoiceOpen: preview !== undefined && !isOriginalChosen,
    translate() {
      setIsOriginalChosen(false);
      if (!providerId) return openModels();
      const request = { text: draft, targetLanguage: language, providerId };
      openRequests.set(conversationId, request);
      translation.mutate(request);
    },
    take() {
      if (preview === undefined) return;
      onTake(preview);
      setIsOriginalChosen(false);
      setSendLanguage(language);
      openRequests.delete(conversationId);
      translation.reset();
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
      openRequests.delete(conversationId);
      translation.reset();
    },
  };
}

export type DraftTranslation = ReturnType<typeof useDraftTranslation>;
