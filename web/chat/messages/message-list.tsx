import { useMutation, useQuery } from '@tanstack/react-query';
import { useVirtualizer } from '@tanstack/react-virtual';
import { MessagesSquare } from 'lucide-react';
import { Suspense, useCallback, useLayoutEffect, useState } from 'react';
import type { Account, Message } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { formatLocalDay } from '../../format/dates.ts';
import { useSendQueue } from '../../notices/use-send-queue.ts';
import { MessageDocuments } from '../../panels/conversation-documents.tsx';
import { useKnowledgeWindow } from '../../panels/knowledge/related-knowledge.tsx';
import { useAutoTranslation } from '../../panels/translation/use-auto-translation.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { preservedList } from '../../ui/lists/preserved-list.ts';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { EmptyState } from '../../ui/placeholders.tsx';
import { useDocumentWindow } from '../../workbench/documents/use-document-window.tsx';
import styles from './message-list.module.css';
import { MessageMenu } from './message-menu.tsx';
import { MessageRow } from './message-row.tsx';
import { readMarker } from './seen-messages.ts';
import { TranslateButton, TranslationBlock } from './translation-block.tsx';
import { useCopying } from './use-copying.ts';
import { useMarkVisibleRead } from './use-mark-visible-read.ts';
import { useStickToBottom } from './use-stick-to-bottom.ts';

const MessageExplanation = onDemand(
  async () => (await import('../../panels/explanations/message-explanation.tsx')).MessageExplanation,
);

/** Of a message of one line, with the time below it. */
const USUAL_HEIGHT = 78;
/** For so long WhatsApp takes a message back for sure. */
const REVOCABLE_MS = 2 * 86_400_000;

interface MessageListProps {
  account: Account;
  conversationId: string;
  /** The list of chats shows a mark. */
  isUnread: boolean;
  /** Named anew with each message that the user sends. */
  newestSend: string | undefined;
  /** Oldest first. */
  messages: readonly Message[];
  loading: boolean;
  highlightedIds?: readonly string[];
  onSetNextStep?: (message: Message) => void;
}

export function MessageList({ loading, ...rest }: MessageListProps) {
  const [empty, setEmpty] = useState<HTMLDivElement | null>(null);
  const { conversationId, isUnread } = rest;
  useMarkVisibleRead(empty, conversationId);
  if (rest.messages.length > 0) return <Messages {...rest} />;
  return (
    <div ref={setEmpty} className={styles.placeholder}>
      {loading ? (
        <StatusLine busy>加载聊天记录</StatusLine>
      ) : (
        <>
          <EmptyState
            icon={<MessagesSquare size={24} />}
            title="暂无消息"
            description="发送第一条消息后，聊天记录会显示在这里。"
          />
          {isUnread && <span className={styles.end} {...readMarker(conversationId)} />}
        </>
      )}
    </div>
  );
}

type MessagesProps = Omit<MessageListProps, 'loading'>;

/** Stays at the newest message while the user is there. Draws the messages in sight only: there may be thousands. */
function Messages({
  account,
  conversationId,
  isUnread,
  newestSend,
  messages,
  highlightedIds = [],
  onSetNextStep,
}: MessagesProps) {
  const [list, setList] = useState<HTMLDivElement | null>(null);
  const [menu, setMenu] = useState<{ message: Message; selectedText: string; x: number; y: number }>();
  const [revoking, setRevoking] = useState<Message>();
  const revoke = useMutation({
    mutationFn: ({ id }: Message) => apiClient.revokeMessage(id, account.id),
    onSuccess: () => setRevoking(undefined),
  });
  const documents = useQuery({ ...queries.documents({ conversationId }), enabled: revoking !== undefined });
  const isOld = revoking && Date.now() - Date.parse(revoking.occurredAt) > REVOCABLE_MS;
  const isSentDocument = documents.data?.some(
    ({ messageId, status }) => messageId === revoking?.id && status === 'sent',
  );
  const [explained, setExplained] = useState<readonly string[]>([]);
  const { copy, copied } = useCopying();
  const { data: sendQueue } = useSendQueue();
  const held = new Map(sendQueue?.failed.map((send) => [send.id, send]));
  // Not in the row: one that new messages push out of sight would take the window along, and what is typed in it.
  const { openDocument, documentWindow } = useDocumentWindow();
  const { openKnowledge, knowledgeWindow } = useKnowledgeWindow();
  useMarkVisibleRead(list, conversationId);

  const rows = useVirtualizer<Element, Element>({
    ...preservedList,
    count: messages.length,
    getScrollElement: () => list,
    getItemKey: useCallback((index: number) => messages[index]?.id ?? index, [messages]),
    estimateSize: () => USUAL_HEIGHT,
    overscan: 6,
    paddingEnd: 12,
    // At the newest message: from there on `useStickToBottom` keeps it in sight.
    initialOffset: messages.length * USUAL_HEIGHT,
    // Older messages can come in above those that are being read.
    anchorTo: 'end',
  });
  useStickToBottom(list, { isPaused: highlightedIds.length > 0, newestSend });

  useLayoutEffect(() => {
    if (!list || highlightedIds.length === 0) return;
    const place = messages.findIndex(({ id }) => highlightedIds.includes(id));
    if (place !== -1) rows.scrollToIndex(place, { align: 'center' });
  }, [list, rows, highlightedIds]);

  const drawn = rows.getVirtualItems();
  const { range } = rows;
  const translations = useAutoTranslation(range ? messages.slice(range.startIndex, range.endIndex + 1) : []);

  function toggleExplanation(id: string) {
    setExplained(explained.includes(id) ? explained.filter((open) => open !== id) : [...explained, id]);
  }

  return (
    <div ref={setList} className={styles.list}>
      <div className={styles.all} style={{ height: rows.getTotalSize() }}>
        <div style={{ transform: `translateY(${drawn[0]?.start ?? 0}px)` }}>
          {drawn.map(({ index, key }) => {
            const message = messages[index];
            if (!message) return null;
            const before = messages[index - 1];
            const day = formatLocalDay(message.occurredAt);
            const isExplained = explained.includes(message.id);
            const isNewDay = !before || formatLocalDay(before.occurredAt) !== day;
            return (
              <div key={key} data-index={index} ref={rows.measureElement}>
                {isNewDay && (
                  <p className={styles.day}>{day === formatLocalDay(Date.now()) ? '今天' : day}</p>
                )}
                <MessageRow
                  message={message}
                  provider={account.provider}
                  continues={before?.direction === message.direction}
                  highlighted={highlightedIds.includes(message.id)}
                  held={held.get(`${message.accountId}:${message.clientMessageId}`)}
                  onMenu={(x, y, selectedText) => setMenu({ message, selectedText, x, y })}
                  onKnowledge={openKnowledge}
                  translation={<TranslationBlock message={message} translations={translations} />}
                  actions={
                    <>
                      <TranslateButton message={message} translations={translations} />
                      {message.body.trim() && (
                        <Button
                          size="small"
                          aria-expanded={isExplained}
                          onClick={() => toggleExplanation(message.id)}
                        >
                          解释
                        </Button>
                      )}
                    </>
                  }
                  note={copied?.messageId === message.id && <CopyNote hasFailed={copied.hasFailed} />}
                >
                  {isOwnFile(message) && (
                    <MessageDocuments
                      conversationId={conversationId}
                      messageId={message.id}
                      onOpen={openDocument}
                    />
                  )}
                  {isExplained && !message.revokedAt && (
                    <Suspense>
                      <MessageExplanation messageId={message.id} />
                    </Suspense>
                  )}
                  {revoke.error && revoke.variables.id === message.id && (
                    <AlertLine>{revoke.error.message}</AlertLine>
                  )}
                </MessageRow>
              </div>
            );
          })}
        </div>
        {isUnread && <span className={styles.end} {...readMarker(messages.at(-1)?.id ?? '')} />}
      </div>
      {documentWindow}
      {knowledgeWindow}
      {menu && (
        <MessageMenu
          {...menu}
          account={account}
          isRevoking={revoke.isPending}
          onCopy={copy}
          onSetNextStep={onSetNextStep}
          onRevoke={(message) => {
            // What kept another message from being revoked says nothing of this one.
            revoke.reset();
            setRevoking(message);
          }}
          onClose={() => setMenu(undefined)}
        />
      )}
      {revoking && (
        <ConfirmDialog
          title="撤回消息"
          message="确认撤回这条消息？"
          consequences={[
            isOld
              ? '消息已超过两天，WhatsApp 可能不再撤回，客户可能仍保留这条消息。'
              : '撤回后，双方聊天中都会显示撤回提示。',
            ...(isSentDocument ? ['单据仍为“已发送”，作废后才会改变。'] : []),
          ]}
          confirmLabel="确认撤回"
          intent="revoke"
          pending={revoke.isPending}
          error={revoke.error?.message}
          onConfirm={() => revoke.mutate(revoking)}
          onClose={() => setRevoking(undefined)}
        />
      )}
    </div>
  );
}

/** Documents go out as files. */
function isOwnFile({ direction, media, revokedAt }: Message): boolean {
  return direction === 'outbound' && media !== null && !revokedAt;
}

function CopyNote({ hasFailed }: { hasFailed: boolean }) {
  return hasFailed ? (
    <span className="text-bad" role="alert">
      复制失败，请选中文字后按 Ctrl+C
    </span>
  ) : (
    <span role="status">已复制</span>
  );
}
