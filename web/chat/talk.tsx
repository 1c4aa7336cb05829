import { type UseQueryResult, useMutation } from '@tanstack/react-query';
import { ArrowLeft } from 'lucide-react';
import { type ReactNode, Suspense, useState } from 'react';
import type { WorkflowPatch } from '../../shared/conversations/conversation-inputs.ts';
import { readOnlyNote } from '../../shared/conversations/read-only-chat.ts';
import type { Account, Conversation, Message } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { useCapabilities } from '../api/queries.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { AliasHeading } from '../contacts/alias-heading.tsx';
import { NewChatButton } from '../contacts/new-chat-button.tsx';
import { WhatsAppWebLink } from '../contacts/whatsapp-web-link.tsx';
import { allNew } from '../editing/merge-changes.ts';
import { AiDraftPanel } from '../panels/ai-drafts/ai-draft-panel.tsx';
import { AiDraftProvider } from '../panels/ai-drafts/ai-draft-provider.tsx';
import { ConversationDocuments } from '../panels/conversation-documents.tsx';
import { ReceptionStatusControl } from '../panels/reception/reception-status-control.tsx';
import { useMessagesWithUnsent, useNewestSend } from '../sending/use-outbox.ts';
import { Avatar } from '../ui/avatar.tsx';
import { IconButton } from '../ui/button.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { LoadError } from '../ui/placeholders.tsx';
import { Composer } from './composer/composer.tsx';
import { MessageList } from './messages/message-list.tsx';
import styles from './talk.module.css';

const NextStepDialog = onDemand(async () => (await import('./next-step-dialog.tsx')).NextStepDialog);
const NewDocument = onDemand(
  async () => (await import('../workbench/documents/new-document.tsx')).NewDocument,
);

interface TalkProps {
  account: Account;
  conversation: Conversation;
  /** A new one each time that the user opens it to type in it. */
  choice: object | undefined;
  messages: UseQueryResult<Message[]>;
  highlightedIds: readonly string[];
  onBack: () => void;
  /** Stand at the right of the head. */
  actions: ReactNode;
}

/** The open conversation; made anew for each. */
export function Talk({
  account,
  conversation,
  choice,
  messages,
  highlightedIds,
  onBack,
  actions,
}: TalkProps) {
  const { id, contactName, contactPhone, contactAvatarUrl, providerConversationId } = conversation;
  const { data: capabilities } = useCapabilities();
  const [nextStepFor, setNextStepFor] = useState<Message>();
  const [isStartingDocument, setIsStartingDocument] = useState(false);
  const startDocument = () => setIsStartingDocument(true);
  const saveNextStep = useMutation({
    mutationFn: (step: WorkflowPatch) => apiClient.updateConversationWorkflow(id, allNew(step)),
    onSuccess(known) {
      queryClient.setQueryData(queryKeys.intelligence(id), known);
      setNextStepFor(undefined);
      refreshCustomerWork();
    },
  });

  const shownMessages = useMessagesWithUnsent(conversation, messages.data);
  const newestSend = useNewestSend(conversation);
  const whyReadOnly = readOnlyNote(conversation);

  const list = (messages.data || !messages.error) && (
    <MessageList
      account={account}
      conversationId={id}
      isUnread={conversation.unreadCount > 0}
      newestSend={newestSend}
      messages={shownMessages ?? []}
      loading={messages.isLoading}
      highlightedIds={highlightedIds}
      onSetNextStep={(message) => {
        saveNextStep.reset();
        setNextStepFor(message);
      }}
    />
  );

  return (
    <section className={styles.talk} aria-label={`${contactName} 的聊天`}>
      <header className={styles.head}>
        <span className={styles.back}>
          <IconButton label="返回会话列表" onClick={onBack}>
            <ArrowLeft />
          </IconButton>
        </span>
        <Avatar
          name={contactName}
          person={contactPhone || providerConversationId}
          url={contactAvatarUrl}
          size={26}
        />
        <AliasHeading conversation={conversation} />
        <span className="note">
          <WhatsAppWebLink phone={contactPhone}>
            {contactName === contactPhone ? 'WhatsApp 网页版' : undefined}
          </WhatsAppWebLink>
        </span>
        <ReceptionStatusControl key={id} account={account} conversationId={id} />
        <ConversationDocuments conversationId={id} />
        {actions}
      </header>
      {messages.error && (
        <div className={styles.failed} data-alone={!messages.data || undefined}>
          <LoadError message={messages.error.message} busy={messages.isFetching} onRetry={messages.refetch} />
        </div>
      )}
      {whyReadOnly ? (
        <>
          {list}
          <footer className={styles.readOnly}>
            <StatusLine>{whyReadOnly}</StatusLine>
            <NewChatButton accountId={account.id} />
          </footer>
        </>
      ) : (
        <AiDraftProvider conversation={conversation} onNewDocument={startDocument}>
          {list}
          <AiDraftPanel />
          <Composer
            account={account}
            conversation={conversation}
            choice={choice}
            onNewDocument={startDocument}
            providerEnabled={account.provider !== 'demo' || capabilities?.demoProviderEnabled !== false}
          />
        </AiDraftProvider>
      )}
      {isStartingDocument && (
        <Suspense fallback={<StatusLine busy>正在读取单据工作台…</StatusLine>}>
          <NewDocument conversationId={id} onClose={() => setIsStartingDocument(false)} />
        </Suspense>
      )}
      {nextStepFor && (
        <Suspense>
          <NextStepDialog
            message={nextStepFor}
            conversation={conversation}
            pending={saveNextStep.isPending}
            error={saveNextStep.error?.message}
            onSave={saveNextStep.mutate}
            onClose={() => setNextStepFor(undefined)}
          />
        </Suspense>
      )}
    </section>
  );
}
