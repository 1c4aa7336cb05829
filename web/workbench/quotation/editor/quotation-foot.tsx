import { type MouseEvent, useEffect, useRef } from 'react';
import { formatLocalClock } from '../../../format/dates.ts';
import { ActionBar } from '../../../ui/action-bar.tsx';
import { Button, TextButton } from '../../../ui/button.tsx';
import { ConfirmDialog } from '../../../ui/confirm-dialog.tsx';
import { isFocusLost } from '../../../ui/focus-place.ts';
import { LatinText } from '../../../ui/latin-text.tsx';
import { leadTo } from '../../../ui/lead-to.ts';
import { AlertLine, Remark } from '../../../ui/notes.tsx';
import { DocumentCompletenessDialog } from '../../documents/completeness-dialog.tsx';
import { type ConfirmedPrices, unequalShares } from './creation-request.ts';
import { DeleteQuotationDraftDialog } from './delete-quotation-draft.tsx';
import { isDraftConflict } from './draft-keeper.ts';
import { priceId } from './line-price.tsx';
import styles from './new-quotation.module.css';
import type { DraftSaving } from './use-draft-saving.ts';
import type { QuotationCreation } from './use-quotation-creation.ts';
import type { Deal, Work } from './working-state.ts';

interface QuotationFootProps {
  work: Work;
  deal: Deal;
  prices: ConfirmedPrices;
  saving: DraftSaving;
  creation: QuotationCreation;
  closeFault: string;
  onClose: () => void;
  onReopen: (draftId: string) => void;
  onDeleted: () => void;
}

/** What is still open before a quotation can be made, and the ways out of the window. */
export function QuotationFoot(props: QuotationFootProps) {
  const { work, deal, prices, saving, creation, closeFault, onClose, onReopen, onDeleted } = props;
  const { stored, isSaving } = saving;
  const isBusy = isSaving || creation.isPending;
  const error = creation.error ?? saving.error;
  const fault = closeFault + (error?.message ?? '');
  const unpriced = deal.lines.filter(({ productId, product }) => product && !prices.has(productId));
  const unequal = unequalShares(work.lines, prices);
  const preview = useRef<HTMLButtonElement>(null);

  /** To the field that says what is wrong with it, else to the price that is worked out with it. */
  function leadToFault({ currentTarget }: MouseEvent) {
    const desk = currentTarget.closest('[role="dialog"]');
    const refused = desk?.querySelector(':is(input, textarea)[aria-invalid="true"]');
    const line = work.lines[Number(saving.fault?.[1])];
    if (refused) leadTo(refused);
    else if (line) leadToPrice(line.productId);
  }

  // The button that confirms a price is switched off by that: on to the next price, or to what all of them were for.
  useEffect(() => {
    if (prices.size === 0 || !isFocusLost()) return;
    if (unpriced[0]) leadToPrice(unpriced[0].productId);
    else preview.current?.focus();
  }, [prices]);

  return (
    <>
      <div className={styles.notes}>
        {fault && (
          <div className="row">
            <AlertLine>{fault}</AlertLine>
            {stored && isDraftConflict(error) && (
              <Button size="small" onClick={() => onReopen(stored.id)}>
                重新打开
              </Button>
            )}
          </div>
        )}
        {creation.isBelowFloor && (
          <Remark tone="attention">当前选择含低于底线的价格；生成前须再次确认。</Remark>
        )}
        {unequal.length > 0 && (
          <Remark tone="attention">
            这些产品同票发运，但填写的{unequal.join('、')}不一致，运费会少算或多算，请核对。
          </Remark>
        )}
        {creation.missing.length > 0 && (
          <DocumentCompletenessDialog
            issues={creation.missing}
            sellerPlace="单据页的“单据默认”"
            busy={creation.isPending}
            onBack={creation.back}
            onContinue={creation.goOn}
          />
        )}
        {!creation.isReady && (
          <p className={styles.hints}>
            {!work.conversationId && <span>请选择报价客户。</span>}
            {work.lines.length === 0 && <span>请选择至少一个产品。</span>}
            {!deal.destination.trim() && <span>请填写本次交货地点。</span>}
            {unpriced.map(({ productId, product }) => (
              <span key={productId}>
                <LatinText text={product?.model ?? '产品'} />
                ：价格尚未确认 <TextButton onClick={() => leadToPrice(productId)}>去核价</TextButton>
              </span>
            ))}
          </p>
        )}
      </div>
      <ActionBar
        status={
          <>
            <span role="status">{statusOf(saving)}</span>{' '}
            {saving.fault && <TextButton onClick={leadToFault}>去修改</TextButton>}
          </>
        }
      >
        {stored && !creation.isPending && (
          <DeleteQuotationDraftDialog title={stored.title} remove={saving.remove} onDeleted={onDeleted} />
        )}
        <Button disabled={creation.isPending} onClick={onClose}>
          收起并继续聊天
        </Button>
        {/* As wide as its longest label: a draft saves itself, and the buttons beside must not move under the hand. */}
        <Button
          style={{ minWidth: '10em' }}
          disabled={isBusy}
          onClick={saving.fault ? leadToFault : saving.save}
        >
          {isSaving ? '保存中…' : stored ? '保存内部核算修改' : '保存内部核算'}
        </Button>
        <Button
          ref={preview}
          // The list above has the next step meanwhile.
          kind={creation.missing.length > 0 ? undefined : 'primary'}
          busy={creation.isPending}
          disabled={!creation.isReady}
          onClick={creation.start}
        >
          {creation.isPending ? '正在生成…' : '预览客户报价'}
        </Button>
      </ActionBar>
      {creation.isAskedForFloor && (
        <ConfirmDialog
          title="低于底线，再次确认"
          message="本次报价含低于底线价的产品，仍要保存为报价草稿吗？"
          consequences={[
            '低于保本价时将产生亏损。',
            '系统将记录建议价、实际报价与改动幅度；对外单据仅含最终价格。',
          ]}
          confirmLabel="确认低于底线保存"
          intent="save"
          pending={creation.isPending}
          onClose={creation.back}
          onConfirm={() => creation.make(true)}
        />
      )}
    </>
  );
}

function statusOf({ isSaving, isUnsaved, fault, error, stored }: DraftSaving): string {
  if (isSaving) return '保存中…';
  if (fault) return '有内容过长或未填好，暂未保存';
  if (isUnsaved) return error ? '自动保存失败，请手动重试' : '等待自动保存…';
  return stored ? `已保存 · ${formatLocalClock(stored.updatedAt)}` : '可先保存草稿，稍后继续';
}

function leadToPrice(productId: string): void {
  const panel = document.getElementById(priceId(productId));
  leadTo(panel?.querySelector('[aria-label="价格确认检查"] input'));
}
