import { useQuery } from '@tanstack/react-query';
import { type RefObject, useMemo, useRef, useState } from 'react';
import type { TradeDocument } from '../../../../shared/documents/document-types.ts';
import { queries } from '../../../api/query-table.ts';
import { Modal } from '../../../ui/modal.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import styles from './new-quotation.module.css';
import { withPresentChat } from './present-chat.ts';
import { QuotationDesk, type QuotationStart } from './quotation-desk.tsx';
import { applyRequoteEdits, type SourceEdits } from './requote-edits.ts';
import { withTypedForEach } from './typed-for-each.ts';
import { emptyWork, type Known, withTerms, workOf } from './working-state.ts';

/** What the workbench is opened for. */
export interface QuotationAims {
  /** For this customer alone; else one is chosen in the window. */
  conversationId?: string | undefined;
  preselectedProductIds?: readonly string[] | undefined;
  /** To go on with. */
  initialDraftId?: string | undefined;
  /** A document to price again, with what was changed in its editor meanwhile. */
  sourceDocumentId?: string | undefined;
  sourceEdits?: SourceEdits | undefined;
  /** The same offer once more: it holds as long as a new one, whatever is left of the old one's days. */
  isRenewal?: boolean | undefined;
}

export interface NewQuotationProps extends QuotationAims {
  onClose: () => void;
  onCreated: (document: TradeDocument) => void;
}

/** Where products become an offer: who gets it, what each costs and sells for, and the draft of it all. */
export function NewQuotation(props: NewQuotationProps) {
  const { onClose } = props;
  const leave = useRef(onClose);
  const [opened, setOpened] = useState({ draftId: props.initialDraftId, isFirst: true, turn: 0 });
  return (
    <Modal
      title="报价工作台"
      note="先选客户和产品，再核价。保存内部核算可稍后继续；预览会保存一份客户报价草稿，仅显示最终价格，需另行确认发送。"
      width="workbench"
      filled
      onClose={() => leave.current()}
    >
      <OpenedQuotation
        {...props}
        // Each draft has a desk of its own: nothing of the last one is left on it.
        key={opened.turn}
        leave={leave}
        draftId={opened.draftId}
        isFirst={opened.isFirst}
        onOpen={(draftId) => setOpened(({ turn }) => ({ draftId, isFirst: false, turn: turn + 1 }))}
      />
    </Modal>
  );
}

interface OpenedQuotationProps extends NewQuotationProps {
  leave: RefObject<() => void>;
  draftId: string | undefined;
  /** What the window was opened for; later ones the user chose in it. */
  isFirst: boolean;
  /** Without a draft, an empty quotation. */
  onOpen: (draftId?: string) => void;
}

/** Reads what the desk rests on before it is drawn: prices worked out from half of it would have to be made again. */
function OpenedQuotation({ draftId, isFirst, leave, ...props }: OpenedQuotationProps) {
  const { conversationId = null, preselectedProductIds, sourceEdits, isRenewal, onClose } = props;
  const sourceId = isFirst ? props.sourceDocumentId : undefined;
  const defaults = useQuery(queries.documentDefaults);
  const settings = useQuery(queries.workbenchSettings);
  const products = useQuery(queries.documentProducts);
  const chats = useQuery(queries.conversationChoices);
  // What was read of a draft some time ago may be older than the draft.
  const anew = { retry: false, refetchOnMount: 'always' } as const;
  const draft = useQuery({ ...queries.quotationDraft(draftId), ...anew });
  const requote = useQuery({ ...queries.quotationReopen(sourceId), ...anew });

  const known = useMemo<Known>(() => {
    const { business, identity } = settings.data ?? {};
    return {
      defaults: defaults.data,
      products: products.data ?? [],
      ownOrigins: business?.origins ?? [],
      company: identity?.company ?? '',
    };
  }, [defaults.data, settings.data, products.data]);

  const [start, setStart] = useState<QuotationStart>();
  const isRead = [defaults, settings, products, chats].every(({ isPending }) => !isPending);
  const isThere = (!draftId || draft.isFetchedAfterMount) && (!sourceId || requote.isFetchedAfterMount);
  if (!start && isRead && isThere) {
    const reopened = requote.data && applyRequoteEdits(requote.data.input, sourceEdits);
    const stored = draft.data && !draft.error ? withTypedForEach(draft.data) : undefined;
    const input = stored ?? (reopened && withTypedForEach(reopened.input));
    const work = input
      ? withPresentChat(workOf(input, conversationId), chats.data ?? [])
      : emptyWork(conversationId, isFirst && !sourceId ? preselectedProductIds : []);
    setStart({
      work: isRenewal && reopened ? withTerms(work, { validUntil: undefined }) : work,
      draft: stored,
      notice: reopened && requote.data.notice + reopened.notice,
      fault: draft.error?.message ?? requote.error?.message,
    });
  }
  if (!start) {
    leave.current = onClose;
    return (
      <div className={styles.opening}>
        <StatusLine busy>
          {sourceId ? '正在带入原报价参数…' : draftId ? '正在打开报价草稿…' : '正在读取可报价产品…'}
        </StatusLine>
      </div>
    );
  }
  return (
    <QuotationDesk
      {...props}
      start={start}
      known={known}
      leave={leave}
      productsError={products.error?.message}
    />
  );
}
