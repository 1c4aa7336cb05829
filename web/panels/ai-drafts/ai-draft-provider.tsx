import { useMutation, useQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { AiDraftSnapshot, DraftPreference } from '../../../shared/ai-drafts/draft.ts';
import { answerLanguage } from '../../../shared/translation/languages.ts';
import type { Conversation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queries } from '../../api/query-table.ts';
import { refreshKnowledge } from '../../api/refresh.ts';
import { usePolling } from '../../api/use-polling.ts';
import { changeLatest } from '../../editing/merge-changes.ts';
import { outgoingSends } from '../../sending/outgoing-sends.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';
import type { CaptureNotice } from '../knowledge/capture-notice.tsx';
import { AiDraftContext } from './ai-draft-context.ts';

interface AiDraftProviderProps {
  conversation: Conversation;
  onNewDocument: () => void;
  children: ReactNode;
}

/** Stands around one conversation and is made anew for each: who leaves it gives up the draft that is being written. */
export function AiDraftProvider({ conversation, onNewDocument, children }: AiDraftProviderProps) {
  const { id, accountId } = conversation;
  const { ready, open: openModels } = useModelReadiness();
  const [isOpen, setIsOpen] = useState(false);
  const [error, setError] = useState<string>();
  const [captured, setCaptured] = useState<CaptureNotice>();
  const polling = usePolling(2000);
  const { queryKey } = queries.aiDraft(id);
  const { data: snapshot, error: readError } = useQuery({
    ...queries.aiDraft(id),
    // Events tell of new messages; only another window's draft has to be asked for.
    refetchInterval: (query) => (isOpen || query.state.data?.status === 'running') && polling(query),
  });
  const show = (answer: AiDraftSnapshot) => queryClient.setQueryData(queryKey, answer);
  const fail = ({ message }: Error) => setError(message);

  const request = useRef<AbortController>(undefined);
  useEffect(() => () => request.current?.abort(), []);
  const generation = useMutation({
    mutationFn: (asked: AbortController) => apiClient.generateAiDraft(id, asked.signal),
    onSuccess: show,
    onError: (failure, asked) => {
      if (!asked.signal.aborted) fail(failure);
    },
    async onSettled() {
      await Promise.all([
        queryClient.invalidateQueries({ queryKey }),
        queryClient.invalidateQueries({ queryKey: queries.aiDraftStats.queryKey }),
        refreshKnowledge(),
      ]);
    },
  });
  const isWriting = generation.isPending && !generation.variables.signal.aborted;

  const cancellation = useMutation({
    mutationFn: () => apiClient.cancelAiDraft(id),
    onSuccess: show,
  });
  const preference = useMutation({
    async mutationFn(wanted: Partial<DraftPreference>) {
      const latest = await apiClient.aiDraft(id);
      return apiClient.saveDraftPreference(id, changeLatest(latest.preference, wanted));
    },
    onSuccess: show,
    onError: fail,
  });
  const adoption = useMutation({
    mutationFn: ({ runId, text }: { runId: string; text: string }) =>
      apiClient.insertAiDraft(id, runId, { text, captureId: crypto.randomUUID() }),
    async onSuccess({ capture }, { runId, text }) {
      outgoingSends
        .outbox(accountId, id)
        .insert(text, runId, snapshot && answerLanguage(snapshot.preference.language));
      setCaptured({ id: crypto.randomUUID(), capture });
      await refreshKnowledge();
    },
    onError: fail,
  });

  return (
    <AiDraftContext
      value={{
        snapshot,
        isPending: isWriting || snapshot?.status === 'running',
        hasCancelFailed: cancellation.isError,
        isOpen,
        isBusy: adoption.isPending || preference.isPending,
        error: error ?? readError?.message,
        captured,
        clearCaptured: () => setCaptured(undefined),
        toggle: () => setIsOpen(!isOpen),
        generate() {
          if (!ready) return openModels();
          if (isWriting) return;
          setIsOpen(true);
          setError(undefined);
          cancellation.reset();
          request.current = new AbortController();
          generation.mutate(request.current);
        },
        cancel() {
          request.current?.abort();
          generation.reset();
          cancellation.mutate();
        },
        adopt(text) {
          if (snapshot?.status !== 'completed' || !snapshot.runId) return;
          setError(undefined);
          adoption.mutate({ runId: snapshot.runId, text });
        },
        savePreference(wanted) {
          setError(undefined);
          preference.mutate(wanted);
        },
        quote: onNewDocument,
      }}
    >
      {children}
    </AiDraftContext>
  );
}
