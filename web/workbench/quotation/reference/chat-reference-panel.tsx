import { useQuery } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { shownPhone } from '../../../../shared/contacts/contact-list.ts';
import { messageSearchExcerpt } from '../../../../shared/messages/message-search.ts';
import { cutText } from '../../../../shared/text.ts';
import type { Conversation, Message } from '../../../../shared/types.ts';
import { queries } from '../../../api/query-table.ts';
import { usePolling } from '../../../api/use-polling.ts';
import { formatLocalDateTime } from '../../../format/dates.ts';
import { Button, TextButton } from '../../../ui/button.tsx';
import { Field, SearchField, TextArea } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import styles from './chat-reference-panel.module.css';
import { RequirementsReference } from './requirements-reference.tsx';

const ADDRESS_LIMIT = 200;
const SHOWN = 100;

/** The message that an address was taken from, and the first 1000 characters that it had then. */
interface AddressSource {
  messageId: string;
  conversationId: string;
  excerpt: string;
}

interface ChatReferencePanelProps {
  conversation: Pick<Conversation, 'id' | 'contactName' | 'contactPhone'> | undefined;
  /** The user came to take an address from a message. */
  picking: boolean;
  source: AddressSource | undefined;
  onCancel: () => void;
  onApply: (address: string, message: Message) => void;
}

/** What was said with the customer, beside their quotation. Nothing that is typed here reaches them. */
export function ChatReferencePanel({ conversation, picking, onCancel, ...rest }: ChatReferencePanelProps) {
  return (
    <aside className={styles.panel} aria-label="报价聊天参考" data-picking={picking || undefined}>
      <header className="spread">
        <div className="grow">
          <h2 className="heading">聊天参考</h2>
          <p className="note clip">
            {conversation ? (
              <LatinText text={`${conversation.contactName} · ${shownPhone(conversation.contactPhone)}`} />
            ) : (
              '先选择客户'
            )}
          </p>
        </div>
        {picking && (
          <Button size="small" onClick={onCancel}>
            完成选取
          </Button>
        )}
      </header>
      {conversation && <ReferredChat key={conversation.id} conversationId={conversation.id} {...rest} />}
    </aside>
  );
}

type ReferredChatProps = Pick<ChatReferencePanelProps, 'source' | 'onApply'> & { conversationId: string };

function ReferredChat({ conversationId, source, onApply }: ReferredChatProps) {
  const messages = useQuery({
    ...queries.messages(conversationId),
    retry: false,
    refetchInterval: usePolling(15_000),
  });
  const [search, setSearch] = useState('');
  const [picked, setPicked] = useState<{ messageId: string; address: string }>();
  const standing = messages.data?.filter(({ revokedAt }) => !revokedAt);
  const shown = standing
    ?.filter((message) => !search.trim() || messageSearchExcerpt(message, search))
    .slice(-SHOWN)
    // What was said last is what the quotation is about.
    .reverse();
  const pickedMessage = standing?.find(({ id }) => id === picked?.messageId);
  const address = picked?.address.trim();

  return (
    <>
      <RequirementsReference conversationId={conversationId} open />
      <SearchField
        label="搜索原文和译文"
        placeholder="输入地址、城市或关键词"
        value={search}
        onChange={setSearch}
      />
      <p className="note">
        只读参考 · 当前会话已加载记录 · 最多显示最近 {SHOWN} 条；可在消息中选中文字后点“选取地址”。
      </p>
      {messages.error && (
        <LoadError message={messages.error.message} busy={messages.isFetching} onRetry={messages.refetch} />
      )}
      {messages.isPending && <StatusLine busy>读取聊天中…</StatusLine>}
      {standing && source?.conversationId === conversationId && isStale(source, standing) && (
        <AlertLine>已采用地址的来源已撤回、变化或不在当前记录中，请复核；填写的地址保留。</AlertLine>
      )}
      {shown?.length === 0 && <p className="soft">当前记录无匹配消息。</p>}
      <div>
        {shown?.map((message) => (
          <ReferredMessage
            key={message.id}
            message={message}
            onPick={(text) =>
              setPicked({ messageId: message.id, address: cutText(text.trim(), ADDRESS_LIMIT) })
            }
          />
        ))}
      </div>
      {picked && (
        <div className={styles.picked}>
          <Field label="确认采用的交付地址" hint="请核对城市、街道与交付方式后采用；可直接修改选取内容。">
            <TextArea
              key={picked.messageId}
              autoFocus
              dir="auto"
              rows={3}
              maxLength={ADDRESS_LIMIT}
              value={picked.address}
              onChange={(event) => setPicked({ ...picked, address: event.target.value })}
            />
          </Field>
          <div className="row">
            <Button
              kind="primary"
              size="small"
              disabled={!address || !pickedMessage}
              onClick={() => {
                if (!address || !pickedMessage) return;
                onApply(address, pickedMessage);
                setPicked(undefined);
              }}
            >
              确认采用此地址
            </Button>
            <Button size="small" onClick={() => setPicked(undefined)}>
              取消
            </Button>
          </div>
        </div>
      )}
    </>
  );
}

function isStale({ messageId, excerpt }: AddressSource, standing: readonly Message[]): boolean {
  return standing.find(({ id }) => id === messageId)?.body.slice(0, 1000) !== excerpt;
}

interface ReferredMessageProps {
  message: Message;
  onPick: (text: string) => void;
}

function ReferredMessage({ message, onPick }: ReferredMessageProps) {
  const { direction, messageType, body, occurredAt, translations } = message;
  const card = useRef<HTMLElement>(null);

  /** What the user has marked in this message, or all of it. */
  function pickedText(): string {
    const selection = document.getSelection();
    const isHere = [selection?.anchorNode, selection?.focusNode].every(
      (end) => end && card.current?.contains(end),
    );
    return (isHere && selection?.toString().trim()) || body;
  }

  return (
    <article ref={card} className={styles.message}>
      <p className="spread note">
        <span>
          {direction === 'inbound' ? '客户' : '我'} · {formatLocalDateTime(occurredAt)}
        </span>
        {messageType === 'text' && (
          // Pressing a button takes the focus, and with it what is marked.
          <TextButton onMouseDown={(event) => event.preventDefault()} onClick={() => onPick(pickedText())}>
            选取地址
          </TextButton>
        )}
      </p>
      <p className={styles.body} dir="auto" translate="no">
        {body}
      </p>
      {translations.map(
        ({ id, status, translatedText }) =>
          status === 'translated' &&
          translatedText && (
            <p key={id} className={styles.translation} dir="auto">
              {translatedText}
            </p>
          ),
      )}
    </article>
  );
}
