import type { LandedQuoteRequest } from '../../../../shared/pricing/quote-request.ts';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';

type Concession = NonNullable<LandedQuoteRequest['concession']>;
type CustomerRebate = NonNullable<Concession['customerRebate']>;

interface ConcessionNotesProps {
  concession: Concession;
  onChange: (concession: Concession | undefined) => void;
}

const rebateFields = { period: '返点累计期间', basis: '返点返还基数', settlement: '返点结算方式' };

/** What the seller gives way in for this quotation. A rebate is promised to the customer only when the user says so. */
export function ConcessionNotes({ concession, onChange }: ConcessionNotesProps) {
  const { annualQty, rebatePercent, customerRebate, ...own } = concession;
  const texts = concessionTexts(own, concession);
  if (texts.length === 0) return null;
  return (
    <div className="stack">
      {annualQty !== undefined && (
        <Fold title={`返点用途：${customerRebate ? '人工确认对外条款' : '仅内部预留，尚未向客户承诺'}`}>
          <p className="note">
            当前预留年累计 {annualQty} 件、返点 {rebatePercent}
            %。请填清期间、返还基数和结算方式后再选择对外承诺。
          </p>
          <div>
            <Check
              checked={customerRebate !== undefined}
              onChange={({ target }) => {
                const terms: CustomerRebate = { confirmed: true, period: '', basis: '', settlement: '' };
                const { customerRebate: _, ...rest } = concession;
                onChange(target.checked ? { ...rest, customerRebate: terms } : rest);
              }}
            >
              人工确认将返点作为对外报价条款
            </Check>
          </div>
          {customerRebate && (
            <Fields>
              {Object.entries(rebateFields).map(([field, label]) => (
                <Field key={field} label={label}>
                  <Input
                    maxLength={500}
                    value={customerRebate[field as keyof typeof rebateFields]}
                    onChange={({ target }) =>
                      onChange({
                        ...concession,
                        customerRebate: { ...customerRebate, [field]: target.value },
                      })
                    }
                  />
                </Field>
              ))}
            </Fields>
          )}
        </Fold>
      )}
      <div className="row wrap">
        <span className="soft">已采用本单配置：{texts.join('；')}</span>
        <Button size="small" onClick={() => onChange(undefined)}>
          恢复产品配置
        </Button>
      </div>
    </div>
  );
}

function concessionTexts(
  { packagingPerUnit, packagingDescription, exwUnitPrice, leadTime }: Concession,
  { annualQty, rebatePercent, customerRebate }: Concession,
): string[] {
  const use = customerRebate ? '已人工选择对外条款' : '仅内部预留';
  return [
    ...(packagingPerUnit === undefined ? [] : [`包装 ${packagingDescription}（${packagingPerUnit} / 件）`]),
    ...(exwUnitPrice === undefined ? [] : [`交期 ${leadTime}，含税单价 ${exwUnitPrice}`]),
    ...(annualQty === undefined ? [] : [`年累计 ${annualQty} 件返点预留 ${rebatePercent}%（${use}）`]),
  ];
}
