import type { UseQueryResult } from '@tanstack/react-query';
import { MessagesSquare } from 'lucide-react';
import { type KeyboardEvent, Suspense, useMemo, useState } from 'react';
import { hasNextStep, sortConversations } from '../../../shared/conversations/conversation-workflow.ts';
import type { Account, Conversation, Message } from '../../../shared/types.ts';
import { NewChatButton } from '../../contacts/new-chat-button.tsx';
import { useShell } from '../../shell/shell-context.ts';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { EmptyState, LoadError, SkeletonList } from '../../ui/placeholders.tsx';
import { useNowTicker } from '../../ui/use-now-ticker.ts';
import { TodayWorkBadge } from '../../workbench/crm/coach/today-work-badge.tsx';
import { useTodayWork } from '../../workbench/crm/coach/today-work-context.ts';
import { TodayWorkPanel } from '../../workbench/crm/coach/today-work-panel.tsx';
import { type ConversationFilter, visibleConversations } from '../visible-conversations.ts';
import { ConversationFilterBar } from './conversation-filter-bar.tsx';
import { ConversationList } from './conversation-list.tsx';
import { ConversationMenu } from './conversation-menu.tsx';
import styles from './conversation-pane.module.css';
import { CurrentAccount } from './current-account.tsx';
import { type SearchScope, SearchScopeSwitch } from './search-scope-switch.tsx';
import { useListChange } from './use-list-change.ts';

const ChatSearchResults = onDemand(async () => (await import('./chat-search-results.tsx')).ChatSearchResults);

interface ConversationPaneProps {
  /** Absent while the accounts are read, and when there are none. */
  account: Account | undefined;
  conversations: UseQueryResult<Conversation[]>;
  open: Conversation | undefined;
  /** Those of the open conversation. */
  messages: readonly Message[] | undefined;
  onPutAway: (conversationId: string) => () => void;
  onHighlight: (messageId: string) => void;
}

/** The conversations of one account: found, filtered, put away and opened. */
export function ConversationPane({
  account,
  conversations,
  open,
  messages = [],
  onPutAway,
  onHighlight,
}: ConversationPaneProps) {
  const { showConversation } = useShell();
  const now = useNowTicker();
  const { expanded } = useTodayWork();
  const [filter, setFilter] = useState<ConversationFilter>('all');
  const [scope, setScope] = useState<SearchScope>('conversations');
  const [query, setQuery] = useState('');
  const [menu, setMenu] = useState<{ conversation: Conversation; x: number; y: number }>();
  const [leaving, setLeaving] = useState<Conversation>();
  const change = useListChange(onPutAway);

  // What was looked for in one conversation says nothing in the next.
  const [searchedId, setSearchedId] = useState(open?.id);
  if (open?.id !== searchedId) {
    setSearchedId(open?.id);
    if (scope === 'messages') setQuery('');
    if (!open) setScope('conversations');
  }

  const { data, isLoading, refetch } = conversations;
  const ordered = useMemo(() => sortConversations(data ?? [], now), [data, now]);
  const search = scope === 'conversations' ? query : '';
  const presentOne = (known: Conversation) => ordered.find(({ id }) => id === known.id);

  // A customer who writes while the question is open must not leave the list with the answer to it.
  const asked = leaving && presentOne(leaving);
  if (leaving && (asked?.lastInboundAt !== leaving.lastInboundAt || asked.hiddenAt !== leaving.hiddenAt)) {
    setLeaving(undefined);
  }
  const visible = useMemo(() => visibleConversations(ordered, filter, search), [ordered, filter, search]);
  const unreadCount = useMemo(() => visibleConversations(ordered, 'unread', '').length, [ordered]);

  function press({ id, accountId, hiddenAt }: Conversation) {
    if (hiddenAt) change.mutate({ id, action: 'restore' });
    else showConversation(accountId, id);
  }

  return (
    <aside className={styles.pane} aria-label="会话" onKeyDown={enterHits}>
      <header className={styles.head}>
        <div className="spread">
          <h1 className="title">聊天</h1>
          {account && <NewChatButton accountId={account.id} />}
        </div>
        <TodayWorkBadge />
        <SearchScopeSwitch
          scope={scope}
          query={query}
          canSearchMessages={open !== undefined}
          onScopeChange={(next) => {
            setScope(next);
            setQuery('');
          }}
          onQueryChange={setQuery}
        />
        {scope === 'messages' && open && (
          <Suspense>
            <ChatSearchResults
              contactName={open.contactName}
              messages={messages}
              query={query}
              onChoose={(messageId) => {
                onHighlight(messageId);
                showConversation(open.accountId, open.id);
              }}
            />
          </Suspense>
        )}
        <ConversationFilterBar value={filter} unreadCount={unreadCount} onChange={setFilter} />
        {change.error && <AlertLine>{change.error.message}</AlertLine>}
        {conversations.error && <LoadError message={conversations.error.message} onRetry={refetch} />}
      </header>
      {expanded && (
        <div className={styles.today}>
          <TodayWorkPanel />
        </div>
      )}
      {isLoading && <SkeletonList rows={8} label="加载会话" />}
      {visible.length > 0 && (
        <ConversationList
          conversations={visible}
          pickedBy={(filter === 'all' ? '' : filter) + search.trim()}
          openId={open?.id}
          now={now}
          onPress={press}
          onMenu={(conversation, x, y) => setMenu({ conversation, x, y })}
        />
      )}
      {!isLoading && !conversations.error && visible.length === 0 && (
        <div className={styles.empty}>
          <EmptyState icon={<MessagesSquare size={24} />} {...emptyWords(filter, search)} />
        </div>
      )}
      {account && <CurrentAccount account={account} />}
      {menu && (
        <ConversationMenu
          {...menu}
          onAction={(action) => change.mutate({ id: menu.conversation.id, action })}
          onRemove={() => setLeaving(presentOne(menu.conversation))}
          onClose={() => setMenu(undefined)}
        />
      )}
      {leaving && (
        <RemovalQuestion
          conversation={leaving}
          pending={change.isPending}
          onClose={() => setLeaving(undefined)}
          onConfirm={() => {
            const { id, hiddenAt, lastInboundAt } = leaving;
            const close = () => setLeaving(undefined);
            const action = hiddenAt ? 'forget' : 'hide';
            change.mutate({ id, action, lastInboundAt }, { onSettled: close });
          }}
        />
      )}
    </aside>
  );
}

/** From the search field the arrow key leads to the first hit, or to the row at which the Tab key stops. */
function enterHits(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'ArrowDown' || !(event.target instanceof HTMLInputElement)) return;
  event.preventDefault();
  const { target, currentTarget: pane } = event;
  const row = target.value ? '[aria-posinset="1"] button' : '[aria-posinset] button[tabindex="0"]';
  const hit = pane.querySelector('[data-search-hits] button') ?? pane.querySelector(row);
  if (hit instanceof HTMLElement) hit.focus();
}

function emptyWords(filter: ConversationFilter, search: string) {
  if (search.trim()) {
    return {
      title: '没有匹配会话（仅姓名、号码及最近消息）',
      description: '历史内容可将上方搜索范围切换为“搜聊天记录”。',
    };
  }
  const titles: Partial<Record<ConversationFilter, string>> = {
    unread: '没有未读的会话',
    followup: '没有待跟进的会话',
    removed: '没有已移除的会话',
    archived: '没有已归档的会话',
  };
  return { title: titles[filter] ?? '暂无会话', description: '可从通讯录找到客户继续沟通。' };
}

interface RemovalQuestionProps {
  conversation: Conversation;
  pending: boolean;
  onClose: () => void;
  onConfirm: () => void;
}

/** A conversation leaves the list first, and only from there its record can be removed. */
function RemovalQuestion({ conversation, ...rest }: RemovalQuestionProps) {
  return conversation.hiddenAt ? (
    <ConfirmDialog
      {...rest}
      title="永久移除这条会话记录？"
      message="只移除会话记录，联系人和消息会保留。以后从通讯录打开仍可查看历史。"
      consequences={hasNextStep(conversation) ? [`下一步「${conversation.nextAction}」会一并移除。`] : []}
      confirmLabel="永久移除会话记录"
    />
  ) : (
    <ConfirmDialog
      {...rest}
      title="从聊天列表移除这条会话？"
      message="聊天记录会保留，随时可以从通讯录找到该客户继续沟通。"
      confirmLabel="移除会话"
    />
  );
}
