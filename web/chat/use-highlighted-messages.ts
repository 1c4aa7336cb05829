import { useEffect, useEffectEvent, useState } from 'react';
import type { Message } from '../../shared/types.ts';
import { useShell } from '../shell/shell-context.ts';

const HIGHLIGHT_MS = 6000;

/** The messages to point at for a moment: found by a search, or asked for from another page. */
export function useHighlightedMessages(openId: string | undefined, messages: readonly Message[] | undefined) {
  const { request, settleRequest } = useShell();
  const requestedId = request.messageId;
  const [highlightedIds, setHighlightedIds] = useState<readonly string[]>([]);
  const settle = useEffectEvent(() => settleRequest('messageId'));

  // The list of another conversation would wait for the moment to pass before it follows new messages.
  const [shownId, setShownId] = useState(openId);
  if (openId !== shownId) {
    setShownId(openId);
    setHighlightedIds([]);
  }

  useEffect(() => {
    if (!requestedId || !messages?.some(({ id }) => id === requestedId)) return;
    setHighlightedIds([requestedId]);
    settle();
  }, [requestedId, messages]);

  useEffect(() => {
    if (highlightedIds.length === 0) return;
    const timer = setTimeout(() => setHighlightedIds([]), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlightedIds]);

  return { highlightedIds, highlight: (messageId: string) => setHighlightedIds([messageId]) };
}
