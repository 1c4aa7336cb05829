import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type SalesCreate,
  type SalesFeedback,
  type SalesOutcome,
  type SalesRevision,
  salesFeedbackLabels,
  salesOutcomeLabels,
} from '../../../../shared/crm/customer-sales.ts';
import type { CustomerSalesRecord } from '../../../../shared/crm/sales-records.ts';
import { type Currency, currencies, currencyNames } from '../../../../shared/currencies.ts';
import { withoutGroups } from '../../../../shared/text.ts';
import { refreshCustomerWork, refreshSales } from '../../../api/refresh.ts';
import { same } from '../../../editing/merge-changes.ts';
import { fromLocalDateTime, toLocalDateTime } from '../../../format/time-fields.ts';
import { Button } from '../../../ui/button.tsx';
import { Field, Fields, Input, TextArea } from '../../../ui/field.tsx';
import { GuardedModal } from '../../../ui/guarded-modal.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import type { CustomerContext } from './customer-context.ts';
import { saleSaving } from './sale-saving.ts';
import type { QuoteChoice } from './sales-records.tsx';

interface SalesRecordFormProps {
  customerId: string;
  contexts: readonly CustomerContext[];
  quotes: readonly QuoteChoice[];
  /** As it was when the form was opened: a change that came since then is not overwritten. */
  record: CustomerSalesRecord | undefined;
  onClose: () => void;
  onSaved: () => void;
}

/** A new record, or the next version of one. */
export function SalesRecordForm({
  customerId,
  contexts,
  quotes,
  record,
  onClose,
  onSaved,
}: SalesRecordFormProps) {
  const current = record?.current;
  const isRetracted = current?.action === 'retract';
  const [filled] = useState(() => ({
    action: 'correct' as SalesRevision['action'],
    kind: record?.kind ?? ('quote_feedback' as SalesCreate['kind']),
    conversationId: record?.conversationId ?? contexts[0]?.conversationId ?? '',
    quoteId: record?.quoteId ?? '',
    feedback: current?.feedback ?? ('considering' as SalesFeedback),
    outcome: current?.outcome ?? ('won' as SalesOutcome),
    time: toLocalDateTime(current?.occurredAt ?? new Date().toISOString()),
    amount: current?.amount ?? '',
    currency: current?.currency ?? ('' as Currency | ''),
    note: current?.note ?? '',
    reason: '',
  }));
  const [typed, setTyped] = useState(filled);
  const change = (part: Partial<typeof typed>) => setTyped((before) => ({ ...before, ...part }));
  const [saving] = useState(() => saleSaving(customerId));

  const save = useMutation({
    async mutationFn() {
      const { action, kind, conversationId, quoteId, reason, time } = typed;
      const value = {
        feedback: kind === 'quote_feedback' ? typed.feedback : null,
        outcome: kind === 'outcome' ? typed.outcome : null,
        // As the program itself shows it, too.
        amount: withoutGroups(typed.amount.normalize('NFKC').trim()) || null,
        currency: typed.currency || null,
        note: typed.note.trim() || null,
        // The field has no seconds: a time that nobody changed stays what it was.
        occurredAt:
          current && time === toLocalDateTime(current.occurredAt)
            ? current.occurredAt
            : (fromLocalDateTime(time) ?? ''),
      };
      if (record) {
        const revision = { action, reason: reason.trim(), value: action === 'correct' ? value : undefined };
        return saving.revise(record, revision);
      }
      const accountId = contexts.find((one) => one.conversationId === conversationId)?.accountId ?? '';
      return saving.create({ ...value, accountId, conversationId, quoteId: quoteId || null, kind });
    },
    // After a failure too: the list then shows whether it was noted after all, or what stands there by now.
    async onSettled() {
      await refreshSales();
      // With thousands of customers this takes seconds, and nobody waits for it.
      void refreshCustomerWork();
    },
  });

  const offered = quotes.filter(({ conversationId }) => conversationId === typed.conversationId);
  const isRetraction = Boolean(record) && typed.action === 'retract';
  const saveWords = isRetraction ? '确认撤销' : '保存记录';
  return (
    <GuardedModal
      title={record ? '修改销售记录' : '新增销售记录'}
      locked={save.isPending}
      dirty={!same(typed, filled)}
      onClose={onClose}
      // Once the list has the record: until then another stands in its place, and would be corrected for it.
      onSubmit={() => save.mutate(undefined, { onSuccess: onSaved })}
      actions={
        <>
          <Button disabled={save.isPending} onClick={onClose}>
            取消
          </Button>
          <Button type="submit" kind={isRetraction ? 'danger' : 'primary'} busy={save.isPending}>
            {save.isPending ? '正在保存…' : saveWords}
          </Button>
        </>
      }
    >
      <fieldset className="stack" disabled={save.isPending}>
        {record && (
          <Field label="操作">
            <Select
              value={typed.action}
              onChange={({ target }) => change({ action: target.value as SalesRevision['action'] })}
            >
              <option value="correct">{isRetracted ? '更正并恢复' : '更正'}</option>
              {!isRetracted && <option value="retract">撤销记录</option>}
            </Select>
          </Field>
        )}
        {!isRetraction && (
          <>
            <Fields>
              <Field label="记录类型">
                <Select
                  value={typed.kind}
                  disabled={Boolean(record)}
                  onChange={({ target }) => change({ kind: target.value as SalesCreate['kind'] })}
                >
                  <option value="quote_feedback">报价反馈</option>
                  <option value="outcome">人工结果</option>
                </Select>
              </Field>
              {typed.kind === 'quote_feedback' ? (
                <Field label="客户反馈">
                  <Select
                    value={typed.feedback}
                    onChange={({ target }) => change({ feedback: target.value as SalesFeedback })}
                  >
                    {optionsOf(salesFeedbackLabels)}
                  </Select>
                </Field>
              ) : (
                <Field label="人工确认结果">
                  <Select
                    value={typed.outcome}
                    onChange={({ target }) => change({ outcome: target.value as SalesOutcome })}
                  >
                    {optionsOf(salesOutcomeLabels)}
                  </Select>
                </Field>
              )}
              <Field label="账号会话">
                <Select
                  required
                  value={typed.conversationId}
                  disabled={Boolean(record)}
                  onChange={({ target }) => change({ conversationId: target.value, quoteId: '' })}
                >
                  {contexts.map(({ conversationId, label }) => (
                    <option key={conversationId} value={conversationId}>
                      {label}
                    </option>
                  ))}
                </Select>
              </Field>
              {offered.length > 0 && (
                <Field label="关联报价（可不选）">
                  <Select
                    value={typed.quoteId}
                    disabled={Boolean(record)}
                    onChange={({ target }) => change({ quoteId: target.value })}
                  >
                    <option value="">无关联报价</option>
                    {offered.map(({ id, label }) => (
                      <option key={id} value={id}>
                        {label}
                      </option>
                    ))}
                  </Select>
                </Field>
              )}
              <Field label="金额（未知留空）">
                <Input
                  inputMode="decimal"
                  maxLength={18}
                  placeholder="例如 1250.00"
                  value={typed.amount}
                  onChange={({ target }) => change({ amount: target.value })}
                />
              </Field>
              <Field label="币种">
                <Select
                  value={typed.currency}
                  onChange={({ target }) => change({ currency: target.value as Currency | '' })}
                >
                  <option value="">未知</option>
                  {currencies.map((code) => (
                    <option key={code} value={code}>
                      {code} {currencyNames[code]}
                    </option>
                  ))}
                </Select>
              </Field>
            </Fields>
            <Field label="实际发生时间（本地时区）">
              <Input
                required
                type="datetime-local"
                value={typed.time}
                onChange={({ target }) => change({ time: target.value })}
              />
            </Field>
            <Field label="说明">
              <TextArea
                rows={3}
                maxLength={5000}
                value={typed.note}
                onChange={({ target }) => change({ note: target.value })}
              />
            </Field>
          </>
        )}
        {record && (
          <Field label="修改原因">
            <Input
              required
              maxLength={1000}
              value={typed.reason}
              onChange={({ target }) => change({ reason: target.value })}
            />
          </Field>
        )}
      </fieldset>
      {save.error && (
        <AlertLine>
          {save.error.message.replace(/。$/, '')}。请核对内容后重试；如记录已更新，请取消并刷新。
        </AlertLine>
      )}
    </GuardedModal>
  );
}

function optionsOf(labels: Record<string, string>) {
  return Object.entries(labels).map(([value, label]) => (
    <option key={value} value={value}>
      {label}
    </option>
  ));
}
