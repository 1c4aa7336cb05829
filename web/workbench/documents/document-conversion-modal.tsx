import { useQuery } from '@tanstack/react-query';
import { Suspense, useState } from 'react';
import { type DocumentPayload, isSameParty } from '../../../shared/documents/document-payload.ts';
import {
  type ConvertedType,
  documentTypeNames,
  type TradeDocument,
} from '../../../shared/documents/document-types.ts';
import { quotationExpiryMessage } from '../../../shared/documents/validity.ts';
import { queries } from '../../api/query-table.ts';
import { ApiError } from '../../api/request.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, Remark, StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { SkeletonList } from '../../ui/placeholders.tsx';
import type { SourceEdits } from '../quotation/editor/requote-edits.ts';
import styles from './document-editor.module.css';
import { DocumentEditor, type EditingState } from './document-editor.tsx';
import { DocumentStatusBadge } from './document-status.tsx';

const NewQuotation = onDemand(
  async () => (await import('../quotation/editor/new-quotation.tsx')).NewQuotation,
);

interface DocumentConversionModalProps {
  source: TradeDocument;
  /** Makes a document of this type out of the source; without it the source itself is shown. */
  type?: ConvertedType | undefined;
  onClose: () => void;
}

/** The window in which every trade document is read, revised, converted and sent. */
export function DocumentConversionModal(props: DocumentConversionModalProps) {
  const { source, type } = props;
  return <OpenedDocument key={`${source.id} ${type}`} {...props} />;
}

interface View {
  document: TradeDocument;
  type?: ConvertedType | undefined;
  opensHistory: boolean;
  /** Each view has an editor of its own: nothing of the last one is left in it. */
  turn: number;
}

function OpenedDocument({ source, type: firstType, onClose }: DocumentConversionModalProps) {
  const [view, setView] = useState<View>({
    document: source,
    type: firstType,
    opensHistory: false,
    turn: 0,
  });
  const { document, type } = view;
  const [editing, setEditing] = useState<EditingState>();
  /** What the workbench is pricing again. */
  const [requote, setRequote] = useState<{
    document: TradeDocument;
    isRenewal?: boolean;
    edits?: SourceEdits;
  }>();
  /** Waits until the user gives up what they typed. */
  const [held, setHeld] = useState<{ next: () => void }>();

  const expiry = type ? quotationExpiryMessage(document) : '';
  const conversion = useQuery({
    ...queries.documentConversion(type && { id: document.id, type }),
    enabled: !expiry,
    retry: false,
    // What is being edited rests on the first answer.
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: 0,
  });
  const initial = type ? conversion.data?.payload : document.payload;

  function show(next: TradeDocument, more: Partial<View> = {}) {
    setEditing(undefined);
    setView(({ turn }) => ({ document: next, opensHistory: true, turn: turn + 1, ...more }));
  }
  function leaveFor(next: () => void) {
    if (editing?.isBusy) return;
    if (editing?.isDirty) setHeld({ next });
    else next();
  }

  const shown = type ? editing?.document : (editing?.document ?? document);
  const name = documentTypeNames[shown?.type ?? type ?? document.type];
  return (
    <>
      <Modal
        width="document"
        filled
        active={!requote}
        locked={editing?.isBusy === true}
        title={shown?.number ?? `生成${name}`}
        note={
          <span className="row">
            {shown && <DocumentStatusBadge document={shown} />}
            {name} · 客户可见预览
          </span>
        }
        onClose={() => leaveFor(onClose)}
      >
        {expiry && !initial && (
          <div className={styles.body}>
            <div role="status">
              <Remark tone="attention">
                <div className="row wrap">
                  <p className="grow">{expiry}</p>
                  <Button kind="primary" onClick={() => setRequote({ document, isRenewal: true })}>
                    续报
                  </Button>
                </div>
              </Remark>
            </div>
          </div>
        )}
        {!expiry && !initial && (
          <div className={styles.body}>
            {conversion.error ? (
              <ConversionFailure
                document={document}
                error={conversion.error}
                isLoading={conversion.isFetching}
                onRetry={() => conversion.refetch()}
                onBack={() => show(document, { opensHistory: false })}
              />
            ) : (
              <SkeletonList rows={4} />
            )}
          </div>
        )}
        {initial && (
          <DocumentEditor
            key={view.turn}
            source={document}
            type={type ?? document.type}
            initial={initial}
            isConversion={type !== undefined}
            opensHistory={view.opensHistory}
            onState={setEditing}
            onView={(next) => leaveFor(() => show(next))}
            onRequote={(next, isRenewal) => leaveFor(() => setRequote({ document: next, isRenewal }))}
            onRecalculate={(edited) => {
              const stored = editing?.document ?? document;
              setRequote({ document: stored, edits: editsOf(edited, stored.payload) });
            }}
            onClose={() => leaveFor(onClose)}
            onDeleted={onClose}
          />
        )}
      </Modal>
      {requote && (
        <Suspense fallback={<StatusLine busy>正在打开报价面板…</StatusLine>}>
          <NewQuotation
            sourceDocumentId={requote.document.id}
            sourceEdits={requote.edits}
            isRenewal={requote.isRenewal}
            onClose={() => setRequote(undefined)}
            onCreated={(created) => {
              setRequote(undefined);
              show(created);
            }}
          />
        </Suspense>
      )}
      {held && (
        <ConfirmDialog
          title="单据尚未保存"
          message="要放弃本次未保存的修改吗？"
          consequences={['已保存的单据和历史版本保留。']}
          confirmLabel="放弃本次修改"
          onClose={() => setHeld(undefined)}
          onConfirm={() => {
            setHeld(undefined);
            held.next();
          }}
        />
      )}
    </>
  );
}

interface ConversionFailureProps {
  document: TradeDocument;
  error: Error;
  isLoading: boolean;
  onRetry: () => void;
  onBack: () => void;
}

function ConversionFailure({ document, error, isLoading, onRetry, onBack }: ConversionFailureProps) {
  const code = error instanceof ApiError ? error.code : undefined;
  return (
    <div className="stack">
      <AlertLine>{error.message}</AlertLine>
      <p>
        来源：{document.number} · {document.status === 'sent' ? '已发送' : '已保存'}。原报价和发送记录保留。
      </p>
      <div className="row wrap">
        <Button kind="primary" busy={isLoading} onClick={onRetry}>
          重新加载转换预览
        </Button>
        <Button onClick={onBack}>返回原单据</Button>
      </div>
      <p className="note">诊断代码：{code ?? 'CONVERSION_PREVIEW_FAILED'}</p>
    </div>
  );
}

/** A buyer that nobody changed is named anew. */
function editsOf({ buyer, ...edits }: DocumentPayload, stored: DocumentPayload): SourceEdits {
  return isSameParty(buyer, stored.buyer) ? edits : { ...edits, buyer };
}
