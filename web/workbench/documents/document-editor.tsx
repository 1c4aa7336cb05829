import { useEffect, useRef } from 'react';
import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { documentValidity, quotationExpiryMessage } from '../../../shared/documents/validity.ts';
import { apiClient } from '../../api/api-client.ts';
import { useAccounts } from '../../api/queries.ts';
import { ActionBar } from '../../ui/action-bar.tsx';
import { Button, ExternalLink, Link } from '../../ui/button.tsx';
import { leadTo } from '../../ui/lead-to.ts';
import { AlertLine, Remark } from '../../ui/notes.tsx';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';
import { DocumentCompletenessDialog } from './completeness-dialog.tsx';
import { DocumentDeleteRestore } from './document-delete-restore.tsx';
import styles from './document-editor.module.css';
import { DocumentHead } from './document-head.tsx';
import { DocumentLines } from './document-lines.tsx';
import { DocumentTerms } from './document-terms.tsx';
import { PriceReviewPanel } from './price-review-panel.tsx';
import { QuotationVersionChain } from './quotation-version-chain.tsx';
import { SendConfirmation } from './send-confirmation.tsx';
import { UnconfirmedSendPanel } from './unconfirmed-send-panel.tsx';
import { type DocumentEditingNeeds, useDocumentEditing } from './use-document-editing.ts';

/** What the window around the editor has to know of it. */
export interface EditingState {
  /** Absent while a conversion is not saved. */
  document: TradeDocument | undefined;
  isDirty: boolean;
  isBusy: boolean;
}

interface DocumentEditorProps extends DocumentEditingNeeds {
  onState: (state: EditingState) => void;
  onView: (document: TradeDocument) => void;
  /** Prices the document again in the workbench. */
  onRequote: (document: TradeDocument, isRenewal: boolean) => void;
  /** The same, with what was changed here. */
  onRecalculate: (edited: DocumentPayload) => void;
  onClose: () => void;
  onDeleted: () => void;
}

/** A trade document as its customer reads it: changed, checked, downloaded and sent. */
export function DocumentEditor(props: DocumentEditorProps) {
  const { type, isConversion, onState, onView, onRequote, onRecalculate, onClose, onDeleted } = props;
  const editing = useDocumentEditing(props);
  const { payload, stored, question, isNew, isDirty, isBusy, isLocked, save, send } = editing;

  useEffect(
    () => onState({ document: isNew ? undefined : stored, isDirty, isBusy }),
    [onState, isNew, stored, isDirty, isBusy],
  );
  useUnsavedChangesGuard(isDirty, isBusy, '单据', onDeleted);
  const { data: accounts } = useAccounts();
  const fields = useRef<HTMLFieldSetElement>(null);

  const isVoid = stored.status === 'void';
  const isDeleted = stored.deletedAt !== null;
  /** The fields show what is stored: it can be read, sent and renewed as it is. */
  const isAsStored = !isNew && !isDirty && !isDeleted;
  const expiry = isNew ? '' : quotationExpiryMessage(stored);
  const validity = documentValidity(stored);
  const isRenewable = type === 'QUOTATION' && !isConversion && (validity.expired || validity.expiring);
  const isUncertain = stored.status === 'uncertain' || (stored.status === 'failed' && !stored.canRetry);
  const canSend = isAsStored && !isVoid && !isUncertain && stored.status !== 'sent';
  const isOffline = accounts?.find(({ id }) => id === stored.accountId)?.status !== 'connected';
  // Without its line a send would end in doubt, and ask for a look into the chat.
  const obstacle = expiry || (isOffline ? '账号离线，连接后才能发送' : '');
  const isReadOnce = '已过期，仅供历史核对；下载已保存快照';

  function cancel() {
    if (confirm(`作废 ${stored.number}？已发送的消息不会撤回。`)) editing.cancel.mutate();
  }

  /** Unless a text is too long, which its field says. */
  function startSaving() {
    const long = fields.current?.querySelector<HTMLInputElement>(':is(input:not([type]), textarea):invalid');
    if (!long) return editing.startSaving();
    leadTo(long);
    long.reportValidity();
  }

  /** The question goes on with the new version. */
  function takePresent(present: Partial<DocumentPayload>) {
    const edited = { ...stored.payload, ...present };
    save.mutate({ edited }, { onSuccess: () => editing.ask({ step: 'send' }) });
  }

  return (
    <div className={styles.editor}>
      <div className={styles.body}>
        {editing.isUnconfirmed && (
          <div role="alert">
            <Remark tone="bad">
              <div className="row wrap">
                <p className="grow">
                  保存结果尚未确认，当前填写已保留。请恢复连接后先重试同一次保存，再关闭；系统会返回已生成的单据，避免重复生成。
                </p>
                <Button busy={save.isPending} onClick={editing.retrySave}>
                  重试并恢复保存结果
                </Button>
              </div>
            </Remark>
          </div>
        )}
        {isDeleted && <Remark tone="attention">单据已删除，恢复后可继续修改和发送。</Remark>}
        <header className="row wrap">
          <p className="grow note">
            {isNew && <span className="strong">NEW {type} · </span>}
            保存为独立快照；编辑后保存会创建新修订，不覆盖历史。
          </p>
          {isAsStored && (
            <ExternalLink
              form="button"
              size="small"
              href={apiClient.documentPdfUrl(stored.id)}
              title={expiry && isReadOnce}
            >
              {expiry ? '历史 PDF' : 'PDF'}
            </ExternalLink>
          )}
          {!isNew && !isDeleted && (
            <Button
              size="small"
              busy={editing.copy.isPending}
              disabled={isDirty || isBusy}
              title={isDirty ? '请先保存当前修改' : undefined}
              onClick={() => editing.copy.mutate()}
            >
              复制新单
            </Button>
          )}
        </header>
        {isRenewable && (
          <div role="status">
            <Remark tone="attention">
              <div className="row wrap">
                <p className="grow">
                  {expiry ? `${expiry}。` : '此单即将到期。'}
                  已保存快照可下载，仅供历史核对。续报将带入原参数，确认价格后生成新版本。
                </p>
                <Button disabled={isBusy || !isAsStored || isVoid} onClick={() => onRequote(stored, true)}>
                  一键续报
                </Button>
              </div>
            </Remark>
          </div>
        )}
        {isUncertain && !isNew && (
          <UnconfirmedSendPanel key={stored.id} document={stored} verify={editing.verify} onLeave={onClose} />
        )}
        <fieldset ref={fields} className={styles.fields} disabled={isLocked} aria-label="单据内容">
          <DocumentHead payload={payload} edit={editing.edit} />
          <DocumentLines editing={editing} />
          <DocumentTerms type={type} payload={payload} edit={editing.edit} />
        </fieldset>
        {question?.step === 'prices' && (
          <PriceReviewPanel
            review={question.review}
            currency={payload.currency}
            busy={editing.isLocked}
            onRecalculate={() => onRecalculate(payload)}
            onConfirm={(confirmation) => editing.confirmPrices(question.edited, confirmation)}
          />
        )}
        {editing.isHistoryOpen && !isDeleted && (
          <QuotationVersionChain document={stored} onView={onView} onRequote={onRequote} />
        )}
        {question?.step === 'missing' && (
          <DocumentCompletenessDialog
            issues={question.issues}
            sellerPlace="上方的“卖方”"
            busy={isBusy}
            onBack={() => editing.ask(undefined)}
            onContinue={() => editing.goOnWithout(question.edited)}
          />
        )}
        {question?.step === 'send' && (
          <SendConfirmation
            document={stored}
            obstacle={obstacle}
            isBusy={isBusy}
            isSending={send.isPending}
            onBack={() => editing.ask(undefined)}
            // Once the buttons below can be pressed again, one of which gets the focus.
            onSend={() => send.mutate(undefined, { onSettled: () => editing.ask(undefined) })}
            onView={onView}
            onRequote={() => onRequote(stored, false)}
            onTake={takePresent}
            typedBuyer={question.typedBuyer}
            onTypeBuyer={(typedBuyer) => editing.ask({ step: 'send', typedBuyer })}
          />
        )}
      </div>
      {editing.fault && (
        <div className={styles.faults}>
          <AlertLine>{editing.fault}</AlertLine>
          {editing.isToRecalculate && (
            <Button size="small" disabled={isBusy} onClick={() => onRecalculate(payload)}>
              回工作台重算
            </Button>
          )}
        </div>
      )}
      <ActionBar
        status={
          <span role="status">
            {save.isPending ? '保存中…' : isDirty ? '有未保存修改' : '已保存'}
            {canSend && obstacle && ` · ${obstacle}`}
          </span>
        }
      >
        {!isNew && !isDeleted && (
          <Button
            kind="plain"
            aria-expanded={editing.isHistoryOpen}
            onClick={() => editing.setIsHistoryOpen(!editing.isHistoryOpen)}
          >
            历史版本
          </Button>
        )}
        {isDirty && (
          <Button kind="plain" disabled title="请先保存当前修改，再导出该版本">
            导出 XLSX
          </Button>
        )}
        {isAsStored && (
          <Link
            form="button"
            kind="plain"
            href={apiClient.documentXlsxUrl(stored.id)}
            title={expiry && isReadOnce}
            download
          >
            {expiry ? '下载历史 XLSX' : '导出 XLSX'}
          </Link>
        )}
        {isAsStored && !isVoid && (
          <Button kind="plain" busy={editing.cancel.isPending} disabled={isLocked} onClick={cancel}>
            作废
          </Button>
        )}
        {!isNew && (
          <DocumentDeleteRestore document={stored} kind="plain" disabled={isBusy} onDeleted={onDeleted} />
        )}
        <Button disabled={isBusy} onClick={onClose}>
          关闭
        </Button>
        <Button
          kind={isDirty && !question ? 'primary' : undefined}
          busy={save.isPending}
          disabled={isLocked || !isDirty}
          onClick={startSaving}
        >
          {save.isPending ? '保存中…' : isNew ? '生成草稿' : '保存修改'}
        </Button>
        {canSend && (
          <Button
            // The next step after every save.
            autoFocus
            kind={question ? undefined : 'primary'}
            disabled={isLocked || obstacle !== ''}
            title={obstacle || undefined}
            // Pressed again, it forgets nothing that was typed there.
            onClick={() => question?.step !== 'send' && editing.ask({ step: 'send' })}
          >
            发送摘要 + PDF
          </Button>
        )}
      </ActionBar>
    </div>
  );
}
