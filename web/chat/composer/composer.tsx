import { useQuery } from '@tanstack/react-query';
import { Languages, Paperclip, SendHorizontal } from 'lucide-react';
import { type KeyboardEvent, type SubmitEvent, useEffect, useRef } from 'react';
import { newChatLock } from '../../../shared/accounts/new-chat-lock.ts';
import { answerLanguage, languageDisplay } from '../../../shared/translation/languages.ts';
import type { Account, Conversation } from '../../../shared/types.ts';
import { NamedAccountStatus } from '../../accounts/account-status-badge.tsx';
import { lockNote } from '../../accounts/new-chat-lock.ts';
import { queries } from '../../api/query-table.ts';
import { useSendQueue } from '../../notices/use-send-queue.ts';
import { useAiDraft } from '../../panels/ai-drafts/ai-draft-context.ts';
import { KnowledgeCaptureNotice } from '../../panels/knowledge/capture-notice.tsx';
import { RelatedKnowledge, useKnowledgeWindow } from '../../panels/knowledge/related-knowledge.tsx';
import type { OutgoingAttachment } from '../../sending/deliver.ts';
import { useOutbox } from '../../sending/use-outbox.ts';
import { Button, IconButton, TextButton } from '../../ui/button.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { Spinner } from '../../ui/placeholders.tsx';
import { AttachmentChip } from '../attachments/attachment-chip.tsx';
import { useAttachmentDrop } from '../attachments/use-attachment-drop.ts';
import { MAX_ATTACHMENTS, validateAttachments } from '../attachments/validate-attachments.ts';
import styles from './composer.module.css';
import { ComposerToolbar } from './composer-toolbar.tsx';
import { DraftTranslationPreview } from './draft-translation.tsx';
import { TemplateButton } from './template-button.tsx';
import { type DraftTranslation, useDraftTranslation } from './use-draft-translation.ts';
import { useFieldFocus } from './use-field-focus.ts';

const ACCEPTED = 'image/*,video/*,.pdf,.doc,.docx,.xls,.xlsx,.ppt,.pptx,.csv,.txt,.zip';

interface ComposerProps {
  account: Account;
  conversation: Conversation;
  /** A new one each time that the user opens the conversation to type in it. */
  choice: object | undefined;
  onNewDocument: () => void;
  /** False for a demo account on a server without demo accounts. */
  providerEnabled: boolean;
}

/** Where the next message is written. Made anew for each conversation; what is unsent is still there. */
export function Composer({ account, conversation, choice, onNewDocument, providerEnabled }: ComposerProps) {
  const draft = useAiDraft();
  const preference = draft.snapshot?.preference;
  const { outbox, ...state } = useOutbox(conversation);
  const { text, attachments, line, error, aiDraftRunId, draftLanguage } = state;
  const sentFiles = line.flatMap(({ attachment }) => attachment ?? []);
  const isSendingFiles = sentFiles.length > 0;
  const files = [...sentFiles, ...attachments];
  const { data: retention } = useQuery(queries.mediaRetention);
  const { openKnowledge, knowledgeWindow } = useKnowledgeWindow();
  const translation = useDraftTranslation(conversation, preference && answerLanguage(preference.language));
  const { isTranslating, isChoiceOpen } = translation;
  const sendLanguage = translation.sendLanguage ?? (aiDraftRunId && draftLanguage);
  const isUsable = providerEnabled && account.status === 'connected';
  const queued = useSendQueue().data?.waiting;
  const isWaiting =
    line.length > 0 || queued?.some(({ conversationId }) => conversationId === conversation.id);
  const lock = newChatLock(account, conversation);
  const isFree = isUsable && !lock && !isTranslating && !isChoiceOpen;
  const canSend = isFree && (text.trim() !== '' || attachments.length > 0);
  const { zone, isDragging, handlers } = useAttachmentDrop<HTMLFormElement>({
    enabled: !isSendingFiles,
    onFiles: attach,
    onError: (refusal) => outbox.refuse(refusal),
  });
  const chooser = useRef<HTMLInputElement>(null);
  const field = useFieldFocus(choice);
  const adoptedId = draft.captured?.id;
  useEffect(() => {
    if (adoptedId) field.current?.focus({ preventScroll: true });
  }, [adoptedId, field]);

  function attach(files: readonly File[], errors: readonly string[] = []) {
    // Files can come one by one, each before those that came before it are drawn.
    const checked = validateAttachments(files, outbox.read().attachments.length, account.provider);
    outbox.attach(checked.files, [...errors, ...checked.errors].join('；') || null);
    // Enter sends from there.
    field.current?.focus({ preventScroll: true });
  }

  function progressOf(file: OutgoingAttachment) {
    if (!sentFiles.includes(file)) return undefined;
    return isUsable && file === line[0]?.attachment ? 'sending' : 'waiting';
  }

  function submit(event?: SubmitEvent) {
    event?.preventDefault();
    if (!canSend) return;
    outbox.send();
    translation.forget();
    // Also after a press on the button the user types on.
    field.current?.focus({ preventScroll: true });
  }

  function sendOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    submit();
  }

  function sendNote(): string {
    // What has been sent leaves by itself: whoever sends it again sends it twice.
    if (!isUsable && isWaiting) return '等待发送的消息会在连接后自动发出；输入框内容请手动发送。';
    if (!isUsable) return '连接后请手动发送。';
    if (isTranslating) return '正在翻译，请稍候';
    if (isChoiceOpen) return '请选择发送语言';
    return sendLanguage
      ? `发送：${languageDisplay(sendLanguage).label} · 输入框内容（Enter）`
      : '发送：输入框原文（Enter）';
  }

  return (
    <form ref={zone} className={styles.composer} onSubmit={submit} {...handlers}>
      {isDragging && (
        <p className={styles.drop} role="status">
          松开即可添加
        </p>
      )}
      {lock && <StatusLine>{lockNote(lock)}</StatusLine>}
      {error && (
        <div className="spread">
          <AlertLine>
            {error}
            {attachments.length > 0 && ' · 未发送附件已保留'}
          </AlertLine>
          {attachments.length > 0 && (
            <Button size="small" disabled={!canSend} onClick={() => submit()}>
              重试发送
            </Button>
          )}
        </div>
      )}
      <ComposerToolbar
        language={translation.language}
        onNewDocument={onNewDocument}
        onLanguage={(language) => {
          translation.chooseLanguage(language);
          draft.savePreference({ language });
        }}
      />
      {aiDraftRunId && (
        <div className="spread note">
          来源：AI 草稿 · 可编辑，需手动发送
          <TextButton onClick={() => outbox.forgetDraft()}>移除来源标记</TextButton>
        </div>
      )}
      <KnowledgeCaptureNotice notice={draft.captured} onClear={draft.clearCaptured} />
      <DraftTranslationPreview
        translation={translation}
        onChosen={() => field.current?.focus({ preventScroll: true })}
      />
      {files.length > 0 && (
        <ul className={styles.attachments} aria-label={`待发附件 ${files.length}/${MAX_ATTACHMENTS}`}>
          {files.map((item) => (
            <AttachmentChip
              key={item.id}
              item={item}
              // Without its account's line a file only waits.
              busy={isSendingFiles && isUsable}
              progress={progressOf(item)}
              retention={retention?.mode === 'days' ? `本地保留 ${retention.days} 天` : '发送后清理本地副本'}
              onRemove={() => {
                outbox.remove(item);
                field.current?.focus({ preventScroll: true });
              }}
            />
          ))}
        </ul>
      )}
      <div className={styles.box}>
        <IconButton
          label={
            account.provider === 'meta'
              ? '官方通道：只能给最近 24 小时内回过消息的客户发附件，超出窗口需改用已审核模板'
              : '添加图片、视频或文件'
          }
          disabled={isSendingFiles}
          onClick={() => chooser.current?.click()}
        >
          <Paperclip />
        </IconButton>
        <input
          ref={chooser}
          type="file"
          multiple
          hidden
          accept={ACCEPTED}
          onChange={({ target }) => {
            attach(Array.from(target.files ?? []));
            // The same file can be chosen again.
            target.value = '';
          }}
        />
        <textarea
          ref={field}
          className={styles.text}
          rows={1}
          dir="auto"
          aria-label="消息输入框"
          placeholder={placeholder(providerEnabled, isUsable)}
          value={text}
          onChange={({ target }) => {
            outbox.type(target.value);
            translation.changed(target.value);
          }}
          onKeyDown={sendOnEnter}
        />
        <IconButton
          label="翻译草稿"
          title={translateTitle(translation)}
          disabled={text.trim() === '' || isTranslating || !translation.isLanguageKnown}
          onClick={translation.translate}
        >
          {isTranslating ? <Spinner /> : <Languages />}
        </IconButton>
        {account.provider === 'meta' && (
          <TemplateButton account={account} conversation={conversation} disabled={!isUsable} />
        )}
        <button
          type="submit"
          className={styles.send}
          disabled={!canSend}
          aria-label={sendName(isUsable, isChoiceOpen, sendLanguage)}
          title={isChoiceOpen ? '请先使用译文或选择原文发送' : `发送${contentName(sendLanguage)}（Enter）`}
        >
          {isUsable && line.length > 0 && !canSend ? <Spinner /> : <SendHorizontal />}
        </button>
      </div>
      <RelatedKnowledge text={text} onOpen={openKnowledge} />
      {knowledgeWindow}
      <div className="spread note">
        <span role="status">{sendNote()}</span>
        <NamedAccountStatus account={account} />
      </div>
    </form>
  );
}

function placeholder(providerEnabled: boolean, isUsable: boolean): string {
  if (isUsable) return '输入消息';
  return providerEnabled ? '账号离线，连接后才能发送' : '当前环境已停用此 Provider';
}

function translateTitle({ isTranslating, isLanguageKnown }: DraftTranslation): string {
  if (!isLanguageKnown) return '还不知道客户的语言，可在上方选择';
  return isTranslating ? '正在翻译' : '翻译草稿';
}

const contentName = (language: string | undefined) =>
  language ? `${languageDisplay(language).label}内容` : '输入框内容';

function sendName(isUsable: boolean, isChoiceOpen: boolean, language: string | undefined): string {
  if (isChoiceOpen) return '请先选择发送语言';
  return isUsable ? `发送${contentName(language)}` : '离线，连接后发送';
}
