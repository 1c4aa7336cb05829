/*
 * Shows the documents of the client and starts new ones from them. Everything listed or summed
 * comes from the snapshot, so the tab has no request of its own for reading; while the snapshot is
 * absent, the lists are empty and the figures fall back to words. Dialogs open from local state,
 * except the due-time dialog, which the owner opens through onNewTask.
 */
import { useState } from 'react';
import { readOnlyNote } from '../../../shared/conversations/read-only-chat.ts';
import { openTaskLimit } from '../../../shared/conversations/task-mirror.ts';
import type { ClientPanelSnapshot, LedgerDocument } from '../../../shared/crm/client-panel.ts';
import { type DocumentStatus, documentTypeNames } from '../../../shared/documents/document-types.ts';
import { formatUnitPrice } from '../../../shared/documents/price-format.ts';
import { refreshCustomerWork } from '../../api/refresh.ts';
import { formatLocalDay } from '../../format/dates.ts';
import { sumText } from '../../format/money.ts';
import { Button, TextButton } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { useDocumentWindow } from '../../workbench/documents/use-document-window.tsx';
import { CatalogueDialog } from './catalogue-dialog.tsx';
import styles from './client-panel.module.css';
import { ExternalQuoteForm } from './external-quote-form.tsx';
import { tasksAreFull } from './tasks-tab.tsx';
import type { Client } from './use-client-panel.ts';

/** The panel's own words: elsewhere a document that failed to be sent says so at more length. */
const documentStatusLabels: Record<DocumentStatus, string> = {
  draft: '草稿',
  sending: '发送中',
  sent: '已发送',
  failed: '失败',
  uncertain: '发送待核实',
  void: '已作废',
};

interface QuotesTabProps {
  client: Client;
  /** Absent while the contact is no customer. */
  onCustomer: (() => void) | undefined;
  /**
   * Opens the due-time dialog for a task that does not exist yet.
   */
  onNewTask: () => void;
}

export function QuotesTab({ client, onCustomer, onNewTask }: QuotesTabProps) {
  const { conversation, snapshot, panel } = client;
  // One value for both dialogs, so they cannot be open together.
  const [opened, setOpened] = useState<'catalogue' | 'external-quote'>();
  // Holds either the hint that a quotation is needed first or the word that an external one was
  // saved. The later replaces the earlier.
  const [answer, setAnswer] = useState<string>();
  const { openDocument, documentWindow } = useDocumentWindow();
  // Sorted once for two uses that can differ: with a draft of 20 March and a sent quotation of 18
  // March, the PI starts from the draft, while the heading shows the sent one.
  const quotations = newestQuotations(snapshot?.ledger ?? []);
  const [newest] = quotations;
  const close = () => setOpened(undefined);
  // Finished tasks do not count towards the limit. Before the snapshot is there the count is 0, so
  // the button is not held back by it.
  const isFull = (snapshot?.tasks.filter(({ done }) => !done).length ?? 0) >= openTaskLimit;
  // The catalogue button is left out for a chat with a read-only note. The ledger count is padded
  // to two digits: 7 reads "07", 12 stays "12".
  return (
    <>
      <div>
        <h3 className="heading">系统已发送报价</h3>
        <SentQuotation document={quotations.find(({ status }) => status === 'sent')} />
        {snapshot?.customerId && (
          <TextButton onClick={() => setOpened('external-quote')}>记录外部报价</TextButton>
        )}
        {answer && <StatusLine>{answer}</StatusLine>}
      </div>
      <div className="stack">
        <h3 className="heading">快速动作</h3>
        <div className="row wrap">
          <Button
            size="small"
            title={newest && `从 ${newest.number} · ${documentStatusLabels[newest.status]} 生成 PI`}
            onClick={() =>
              newest ? openDocument(newest.id, 'PI') : setAnswer('请先生成报价单，再转形式发票。')
            }
          >
            生成 PI
          </Button>
          {!readOnlyNote(conversation) && (
            <Button size="small" onClick={() => setOpened('catalogue')}>
              插入目录
            </Button>
          )}
          <Button
            size="small"
            disabled={isFull}
            title={isFull ? tasksAreFull : '设置待办到期时间'}
            onClick={onNewTask}
          >
            设到期
          </Button>
        </div>
      </div>
      <div>
        <div className="spread">
          <h3 className="heading">台账</h3>
          <span className="note">{String(snapshot?.ledger.length ?? 0).padStart(2, '0')}</span>
        </div>
        {panel.isPending && <StatusLine busy>正在读取单据…</StatusLine>}
        {snapshot?.ledger.length === 0 && <p className="soft">暂无历史单据</p>}
        <ul className={styles.rows}>
          {snapshot?.ledger.map((document) => (
            <LedgerRow key={document.id} document={document} onOpen={() => openDocument(document.id)} />
          ))}
        </ul>
      </div>
      <dl className={styles.facts}>
        <div>
          <dt>累计</dt>
          <dd>{snapshot?.documentCount ?? 0} 单据</dd>
        </div>
        <div>
          <dt>累计已发送报价金额</dt>
          <dd>{quotedText(snapshot)}</dd>
        </div>
        <div>
          <dt>人工确认成交（非实收）</dt>
          <dd>{panel.isError && !snapshot ? '人工成交读取失败' : salesText(snapshot)}</dd>
        </div>
      </dl>
      {onCustomer && (
        <div>
          <Button size="small" onClick={onCustomer}>
            查看销售记录
          </Button>
        </div>
      )}
      {documentWindow}
      {opened === 'catalogue' && <CatalogueDialog conversation={conversation} onClose={close} />}
      {opened === 'external-quote' && snapshot?.customerId && (
        <ExternalQuoteForm
          customerId={snapshot.customerId}
          accountId={conversation.accountId}
          conversationId={conversation.id}
          onClose={close}
          onSaved={() => {
            close();
            setAnswer('已保存外部报价记录，可在客户销售记录中查看；系统单据发送记录保持独立。');
            // Not waited for: the dialog is gone and the answer shown before the fresh data
            // arrives.
            void refreshCustomerWork();
          }}
        />
      )}
    </>
  );
}

/** Those that still stand, the newest first. */
function newestQuotations(ledger: readonly LedgerDocument[]): LedgerDocument[] {
  // Both steps give new arrays, so the snapshot's own ledger keeps its order for the list below.
  // Where two were created at the same instant the difference is 0 and the higher revision comes
  // first.
  return ledger
    .filter(({ type, status }) => type === 'QUOTATION' && status !== 'void')
    .toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt) || b.revision - a.revision);
}

/**
 * Sums up a sent quotation by its first line, with the price above and the quantity and day below.
 */
function SentQuotation({ document }: { document: LedgerDocument | undefined }) {
  const [line] = document?.lines ?? [];
  // A document without lines has no price to show and is treated like no document.
  if (!document || !line) {
    return <p className="soft">系统尚未记录已发送报价；销售阶段可能由人工设置。</p>;
  }
  const { currency, createdAt, lines } = document;
  // The number covers all lines, the one shown included: three lines add "等 3 项", a single line
  // adds nothing.
  const more = lines.length > 1 ? ` · 等 ${lines.length} 项` : '';
  return (
    <>
      <p className="strong">
        <LatinText text={`${line.incoterm} ${currency} ${formatUnitPrice(line.unitPrice)}`} />
      </p>
      <p className="note">
        <LatinText text={`${line.quantity} ${line.unit} · ${formatLocalDay(createdAt)} · 已发送${more}`} />
      </p>
    </>
  );
}

/**
 * Lists every line of the document, unlike the summary above. The place of a line is its key, so
 * two lines of the same model stay apart.
 */
function LedgerRow({ document, onOpen }: { document: LedgerDocument; onOpen: () => void }) {
  const { type, number, status, createdAt, currency, lines } = document;
  return (
    <li>
      <span className="note">
        {formatLocalDay(createdAt)} · {documentTypeNames[type]} · {documentStatusLabels[status]}
      </span>
      <span>
        <TextButton aria-label={`打开单据 ${number}`} onClick={onOpen}>
          {number}
        </TextButton>
      </span>
      {lines.map(({ model, incoterm, unitPrice, quantity, unit }, place) => (
        <span key={place} className="spread note">
          <span>
            <LatinText text={`${model} ${incoterm} ${currency} ${formatUnitPrice(unitPrice)}`} />
          </span>
          <span className="no-wrap">
            <LatinText text={`${quantity} ${unit}`} />
          </span>
        </span>
      ))}
    </li>
  );
}

function quotedText(snapshot: ClientPanelSnapshot | undefined): string {
  // A missing snapshot gives undefined and an empty list of totals gives '', and the || turns both
  // into the same words; ?? would let the empty text through.
  return snapshot?.totals.map(sumText).join(' · ') || '未记录';
}

/**
 * Tells loading from having no sales, which the quoted total does not. The caller deals with a
 * failed first load before coming here; if only a later refresh fails, the figures already known
 * stay.
 */
function salesText(snapshot: ClientPanelSnapshot | undefined): string {
  if (!snapshot) return '正在读取人工成交';
  // Each sum keeps its own count, so one made of two sales ends in "（2 笔）". The sums are set side
  // by side and not added up.
  const sums = snapshot.salesSummary.map((sum) => `${sumText(sum)}（${sum.count} 笔）`);
  return sums.join(' · ') || '人工成交未记录';
}
