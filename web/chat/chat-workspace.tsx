import { useQuery } from '@tanstack/react-query';
import { Smartphone } from 'lucide-react';
import { Suspense, useLayoutEffect } from 'react';
import { useAccounts } from '../api/queries.ts';
import { queryClient } from '../api/query-client.ts';
import { queries } from '../api/query-table.ts';
import { usePolling } from '../api/use-polling.ts';
import { ClientPanelButton, ClientPanelFrame } from '../panels/crm/client-panel-frame.tsx';
import { useClientPanelLayout } from '../panels/crm/use-client-panel-layout.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button } from '../ui/button.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { EmptyState, SkeletonList } from '../ui/placeholders.tsx';
import { PreservedView } from '../ui/preserved-view.tsx';
import { ChatErrorBoundary } from './chat-error-boundary.tsx';
import styles from './chat-workspace.module.css';
import { ConversationPane } from './conversations/conversation-pane.tsx';
import { Talk } from './talk.tsx';
import { useChatSelection } from './use-chat-selection.ts';
import { useHighlightedMessages } from './use-highlighted-messages.ts';

const ContactsPage = onDemand(async () => (await import('../contacts/contacts-page.tsx')).ContactsPage);

interface ChatWorkspaceProps {
  /** What stands beside the conversations: the open one, or the contacts. */
  centerView: 'messages' | 'contacts';
}

/** The page on which the user talks to customers. */
export function ChatWorkspace(props: ChatWorkspaceProps) {
  return (
    <ChatErrorBoundary>
      <Workspace {...props} />
    </ChatErrorBoundary>
  );
}

function Workspace({ centerView }: ChatWorkspaceProps) {
  const { selectedAccountId } = useShell();
  const { data: accounts } = useAccounts();
  const account = accounts?.find(({ id }) => id === selectedAccountId);
  const conversations = useQuery({
    ...queries.conversations(selectedAccountId),
    refetchInterval: usePolling(30_000),
  });
  const { open, choice, isListOpen, openList, putAway } = useChatSelection(conversations.data);
  const messages = useQuery({
    ...queries.messages(open?.id),
    enabled: centerView === 'messages',
    refetchInterval: usePolling(15_000),
  });
  const openId = centerView === 'messages' ? open?.id : undefined;
  // Before all else that the screen asks of this chat: some of it has the server read the whole of a long one.
  useLayoutEffect(() => {
    if (openId) queryClient.prefetchQuery(queries.messages(openId));
  }, [openId]);
  const { highlightedIds, highlight } = useHighlightedMessages(open?.id, messages.data);

  const { container, ...clientPanel } = useClientPanelLayout(open?.id);

  return (
    <div
      ref={container}
      className={styles.chat}
      data-list={isListOpen && centerView === 'messages' ? 'open' : undefined}
    >
      <ConversationPane
        account={account}
        conversations={conversations}
        open={open}
        messages={messages.data}
        onPutAway={putAway}
        onHighlight={highlight}
      />
      <div className={styles.center}>
        <PreservedView name="messages-center" active={centerView === 'messages'}>
          {open && account ? (
            <Talk
              key={open.id}
              account={account}
              conversation={open}
              choice={choice}
              messages={messages}
              highlightedIds={highlightedIds}
              onBack={openList}
              actions={<ClientPanelButton {...clientPanel} />}
            />
          ) : (
            !conversations.isLoading && <NothingOpen hasAccounts={accounts?.length !== 0} />
          )}
        </PreservedView>
        <PreservedView name="contacts-center" active={centerView === 'contacts'}>
          <Suspense fallback={<SkeletonList rows={8} label="正在打开通讯录" />}>
            <ContactsPage />
          </Suspense>
        </PreservedView>
      </div>
      <PreservedView name="client-panel" active={centerView === 'messages'}>
        <ClientPanelFrame
          key={open?.id}
          layout={clientPanel}
          conversation={open}
          messages={messages.data}
          onMessage={highlight}
        />
      </PreservedView>
    </div>
  );
}

function NothingOpen({ hasAccounts }: { hasAccounts: boolean }) {
  const { linkAccount } = useShell();
  return (
    <div className={styles.nothingOpen}>
      {hasAccounts ? (
        <StatusLine>从左侧选择一个客户开始</StatusLine>
      ) : (
        <EmptyState
          icon={<Smartphone size={24} />}
          title="还没有 WhatsApp 账号"
          description="添加一个账号，用手机扫码即可开始。"
          action={<Button onClick={() => linkAccount()}>添加账号</Button>}
        />
      )}
    </div>
  );
}
