import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { sortConversations } from '../../shared/conversations/conversation-workflow.ts';
import type { Conversation } from '../../shared/types.ts';
import { useShell } from '../shell/shell-context.ts';

/** An answer can come late: what is being typed by now is for another customer. The keys also go through search hits. */
const elsewhere = 'input:focus-visible, textarea:focus-visible, [data-search-hits] :focus-visible';

/**
 * Which conversation is open: the one that was asked for through `showConversation`, else the first of the list. A
 * narrow window shows either the list or the open conversation.
 */
export function useChatSelection(conversations: readonly Conversation[] | undefined) {
  const { selectedAccountId, request, settleRequest, conversationShown } = useShell();
  const requestedId = request.conversationId;
  // Null after the user put the open one away: nothing opens in its place by itself.
  const [selectedId, setSelectedId] = useState<string | null>();
  const [choice, setChoice] = useState<{ id: string }>();
  const [isListOpen, setIsListOpen] = useState(true);
  const settle = useEffectEvent(() => settleRequest('conversationId'));
  const tellShell = useEffectEvent(conversationShown);

  // Before anything is painted or read: a link must not first open another conversation.
  useLayoutEffect(() => {
    const listed = conversations?.filter(({ hiddenAt }) => !hiddenAt);
    if (!listed) return;
    if (requestedId && listed.some(({ id }) => id === requestedId)) {
      setSelectedId(requestedId);
      const isElsewhere = document.activeElement?.matches(elsewhere);
      setChoice(isElsewhere ? undefined : { id: requestedId });
      setIsListOpen(false);
      settle();
    } else if (selectedId !== null && !listed.some(({ id }) => id === selectedId)) {
      setChoice(undefined);
      setSelectedId(sortConversations(listed.filter(({ archivedAt }) => !archivedAt))[0]?.id);
    }
  }, [conversations, requestedId, selectedId]);

  const [listedAccountId, setListedAccountId] = useState(selectedAccountId);
  if (selectedAccountId !== listedAccountId) {
    setListedAccountId(selectedAccountId);
    if (!requestedId) setIsListOpen(true);
  }

  const open = conversations?.find(({ id, hiddenAt }) => id === selectedId && !hiddenAt);
  const openId = open?.id;
  const openAccountId = open?.accountId;
  useEffect(() => {
    if (openId && openAccountId) tellShell(openAccountId, openId);
  }, [openId, openAccountId]);

  return {
    open,
    /** A new one each time that the user asks for the open conversation to type in it. */
    choice: choice?.id === openId ? choice : undefined,
    isListOpen,
    openList: () => setIsListOpen(true),
    /** Closes the conversation if it is the open one. The result opens it again, unless another is open by then. */
    putAway(conversationId: string) {
      if (conversationId !== selectedId) return () => {};
      setSelectedId(null);
      return () => setSelectedId((current) => current ?? conversationId);
    },
  };
}
