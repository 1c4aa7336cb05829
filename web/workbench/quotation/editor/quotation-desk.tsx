import { useQuery } from '@tanstack/react-query';
import { MessageSquareText, Package } from 'lucide-react';
import { type RefObject, useCallback, useMemo, useState } from 'react';
import type { QuotationDraft } from '../../../../shared/quotation/quotation-draft.ts';
import { queries } from '../../../api/query-table.ts';
import { Button } from '../../../ui/button.tsx';
import { ConfirmDialog } from '../../../ui/confirm-dialog.tsx';
import { Section } from '../../../ui/editor.tsx';
import { AlertLine, Remark } from '../../../ui/notes.tsx';
import { EmptyState } from '../../../ui/placeholders.tsx';
import { useUnsavedChangesGuard } from '../../../ui/use-unsaved-changes-guard.ts';
import { ChatReferencePanel } from '../reference/chat-reference-panel.tsx';
import type { ConfirmedPrices } from './creation-request.ts';
import { CustomerChoice, CustomerOptions } from './customer-choice.tsx';
import { DraftOptions, EarlierDrafts } from './draft-options.tsx';
import { LinePrice, type TakePrice } from './line-price.tsx';
import styles from './new-quotation.module.css';
import type { NewQuotationProps } from './new-quotation.tsx';
import { ProductChoice } from './product-choice.tsx';
import { QuotationFoot } from './quotation-foot.tsx';
import { ShipmentVolume } from './shipment-volume.tsx';
import { TradeTerms } from './trade-terms.tsx';
import { useDraftSaving } from './use-draft-saving.ts';
import { useQuotationCreation } from './use-quotation-creation.ts';
import {
  dealOf,
  draftInputOf,
  emptyWork,
  goodsBeside,
  type Known,
  type Work,
  withDestination,
} from './working-state.ts';

export interface QuotationStart {
  work: Work;
  /** That it was read from, and is saved to again. */
  draft: QuotationDraft | undefined;
  notice: string | undefined;
  /** Why it is empty. */
  fault: string | undefined;
}

interface QuotationDeskProps extends Pick<NewQuotationProps, 'conversationId' | 'onClose' | 'onCreated'> {
  start: QuotationStart;
  known: Known;
  productsError: string | undefined;
  /** What the window does when it is to close. */
  leave: RefObject<() => void>;
  onOpen: (draftId?: string) => void;
}

/** The deal, its prices and the talk about it, side by side. */
export function QuotationDesk(props: QuotationDeskProps) {
  const { start, known, productsError, conversationId, leave, onOpen, onClose, onCreated } = props;
  const [work, change] = useState(start.work);
  const [prices, setPrices] = useState<ConfirmedPrices>(new Map());
  const [isPicking, setIsPicking] = useState(false);
  const [closeFault, setCloseFault] = useState('');
  const [abandon, setAbandon] = useState<{ next: () => void }>();
  const { data: conversations = [] } = useQuery(queries.conversationChoices);
  const conversation = conversations.find(({ id }) => id === work.conversationId);
  const { data: knownBuyer } = useQuery(queries.documentBuyer(work.conversationId ?? undefined));
  const buyer = work.terms.buyer?.name ? work.terms.buyer : knownBuyer;

  const deal = useMemo(() => dealOf(work, known), [work, known]);
  const input = useMemo(() => draftInputOf(work, deal), [work, deal]);
  const startingCustomer = conversationId ?? null;
  const hasOwnContent = work.lines.length > 0 || work.title.trim() !== '';

  const saving = useDraftSaving({
    draft: start.draft,
    input,
    isTouched: JSON.stringify(work) !== JSON.stringify(emptyWork(startingCustomer)),
    hasContent: hasOwnContent || work.conversationId !== startingCustomer,
    onSaved({ title }) {
      setCloseFault('');
      if (work.lines.length > 0) change((last) => (last.title.trim() ? last : { ...last, title }));
    },
  });
  const { saveAll: saveDraft } = saving;
  const creation = useQuotationCreation({ work, deal, known, buyer, prices, saveDraft, onCreated });
  const isBusy = saving.isSaving || creation.isPending;
  useUnsavedChangesGuard(saving.isUnsaved && !creation.isDone, isBusy && !creation.isDone, '报价工作台');

  /** Asks first when something would be lost: a customer is chosen again with one click. */
  function leaveFor(next: () => void) {
    if (saving.isUnsaved && hasOwnContent) setAbandon({ next });
    else next();
  }

  async function close() {
    if (creation.isPending) return;
    // It was tried: who closes again may go without what can't be saved.
    if (closeFault && saving.isUnsaved) return setAbandon({ next: onClose });
    try {
      await saving.saveAll();
      onClose();
    } catch {
      setCloseFault('暂未保存成功，请重试；当前填写仍保留。');
    }
  }
  leave.current = () => void close();

  const takePrice: TakePrice = useCallback((productId, price) => {
    setPrices((last) => {
      const next = new Map(last);
      if (price) next.set(productId, price);
      else next.delete(productId);
      return next;
    });
  }, []);

  const choices = work.lines.map(({ productId, qty }) => ({ productId, qty }));
  const chosen = useMemo(() => choices, [JSON.stringify(choices)]);
  const { totalCbm, totalKg } = deal.packing;
  const freightTotals = useMemo(() => ({ totalCbm, totalKg }), [totalCbm, totalKg]);

  const customer = {
    conversations,
    conversationId: work.conversationId,
    isFixed: conversationId !== undefined,
    buyer,
    defaults: known.defaults,
    terms: work.terms,
    leftTerms: work.leftTerms,
    change,
  };

  return (
    <div className={styles.desk}>
      <div className={styles.columns}>
        <div className={styles.deal}>
          {start.fault && <AlertLine>{start.fault}</AlertLine>}
          {start.notice && <Remark>{start.notice}</Remark>}
          <Section title="1. 客户与产品">
            <CustomerChoice {...customer} />
            {(!saving.stored || !hasOwnContent) && (
              <EarlierDrafts
                conversationId={work.conversationId}
                openId={saving.stored?.id}
                onOpen={(id) => leaveFor(() => onOpen(id))}
              />
            )}
            <Button aria-pressed={isPicking} onClick={() => setIsPicking(!isPicking)}>
              <MessageSquareText />
              查看聊天 / 从聊天选取地址
            </Button>
            <ProductChoice products={known.products} error={productsError} chosen={chosen} change={change} />
            <CustomerOptions {...customer} />
          </Section>
          <Section title="2. 核价与交易条件">
            <TradeTerms
              work={work}
              deal={deal}
              known={known}
              change={change}
              onPickAddress={() => setIsPicking(true)}
            />
          </Section>
          {work.lines.length > 0 && <ShipmentVolume deal={deal} />}
          <DraftOptions
            work={work}
            change={change}
            conversationId={conversationId}
            onOpen={(id) => leaveFor(() => onOpen(id))}
          />
        </div>
        <div className={styles.prices}>
          {work.lines.length === 0 && (
            <EmptyState
              icon={<Package />}
              title="先选择产品"
              description="选中的产品在这里逐个核价，确认价格后即可预览客户报价。"
            />
          )}
          {deal.lines.map(
            ({ productId, product, qty, pricing }) =>
              product && (
                <LinePrice
                  key={productId}
                  product={product}
                  qty={qty ?? 0}
                  pricing={pricing}
                  currency={deal.currency}
                  shipmentQty={deal.shipmentQty}
                  otherGoods={goodsBeside(work.lines, productId)}
                  freightTotals={freightTotals}
                  deliveryPlace={deal.deliveryPlace}
                  deliveryAddress={deal.destination}
                  incoterm={known.defaults?.incoterm}
                  paymentTerms={deal.paymentTerms}
                  customerId={work.conversationId ?? undefined}
                  change={change}
                  onPrice={takePrice}
                />
              ),
          )}
        </div>
        <div className={styles.talk} data-open={isPicking}>
          <ChatReferencePanel
            conversation={conversation}
            picking={isPicking}
            source={work.addressSource}
            onCancel={() => setIsPicking(false)}
            onApply={(address, message) => {
              const { id: messageId, conversationId: from, body } = message;
              const source = { messageId, conversationId: from, excerpt: body.slice(0, 1000) };
              change((last) => withDestination(last, deal.deliveryPlace, address, source));
              setIsPicking(false);
            }}
          />
        </div>
      </div>
      <QuotationFoot
        work={work}
        deal={deal}
        prices={prices}
        saving={saving}
        creation={creation}
        closeFault={closeFault}
        onClose={() => void close()}
        onReopen={(id) => leaveFor(() => onOpen(id))}
        onDeleted={() => onOpen()}
      />
      {abandon && (
        <ConfirmDialog
          title="报价尚未保存"
          message="要放弃本次未保存的修改吗？"
          consequences={['可以返回先点保存，再继续操作。已保存的草稿保留。']}
          confirmLabel="放弃本次修改"
          onClose={() => setAbandon(undefined)}
          onConfirm={abandon.next}
        />
      )}
    </div>
  );
}
