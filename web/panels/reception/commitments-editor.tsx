import { Plus } from 'lucide-react';
import { type Incoterm, incoterms } from '../../../shared/pricing/incoterm-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import type { BusinessAuthorization, ReceptionUnit } from '../../../shared/reception/business-records.ts';
import type { Account } from '../../../shared/types.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { Section } from '../../ui/editor.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { Select } from '../../ui/select.tsx';
import { businessDay, type ReceptionFields, type TypedCommitment } from './reception-form.ts';

type Kind = BusinessAuthorization['kind'];

const kinds: Record<Kind, string> = {
  price: '售价',
  discount: '折扣及折后售价',
  leadTime: '交期',
  stock: '库存',
  certification: '认证承诺',
  moq: '起订量承诺',
};

const units: Record<ReceptionUnit, string> = { piece: '件', set: '套', kg: '千克', m: '米', box: '箱' };

/** FAS stays valid where it is stored, and is offered to nobody. */
const terms = incoterms.filter((term) => term !== 'FAS');

const MOST_COMMITMENTS = 200;

interface CommitmentsEditorProps extends ReceptionFields {
  products: readonly Product[];
  accounts: readonly Account[];
}

/** What a person has approved, one answer at a time. The program writes the sentence that a customer reads. */
export function CommitmentsEditor(props: CommitmentsEditorProps) {
  const { data, edit } = props;
  const commitments = data.authorizations;
  const add = () => {
    const commitment: TypedCommitment = {
      id: crypto.randomUUID(),
      kind: 'price',
      productId: '',
      accountId: null,
      conversationId: null,
      quantityMin: 1,
      quantityMax: 1,
      unit: 'piece',
      currency: null,
      unitPrice: null,
      incoterm: null,
      discountPercent: null,
      leadDays: null,
      stockQuantity: null,
      certification: '',
      quoteNumber: '',
      source: '',
      approvedBy: '',
      approvedAt: new Date().toISOString(),
      validFrom: businessDay(),
      validUntil: '',
    };
    edit({ authorizations: [...commitments, commitment] });
  };
  return (
    <Fold title={`业务授权 · 程序校验（${commitments.length}）`}>
      <div className="stack" data-gap="wide">
        <p className="note">
          没有授权时不作任何商业承诺。每条授权绑定产品、数量、单位、有效期和审批来源；保存后旧回复会取消，不会发出。售价和折扣须填全币种、单价和条款，并在回复规则中允许报价，才会生效。
        </p>
        {commitments.map((commitment, index) => (
          <Commitment key={commitment.id} {...props} commitment={commitment} index={index} />
        ))}
        <div>
          <Button size="small" disabled={commitments.length >= MOST_COMMITMENTS} onClick={add}>
            <Plus />
            添加已批准的授权
          </Button>
        </div>
      </div>
    </Fold>
  );
}

interface CommitmentProps extends CommitmentsEditorProps {
  commitment: TypedCommitment;
  index: number;
}

type Texts = 'source' | 'approvedBy' | 'validFrom' | 'validUntil' | 'certification' | 'quoteNumber';
type Amounts = 'quantityMin' | 'quantityMax' | 'unitPrice' | 'discountPercent' | 'leadDays' | 'stockQuantity';

function Commitment({ data, edit, errorOf, products, accounts, commitment, index }: CommitmentProps) {
  const all = data.authorizations;
  const { kind } = commitment;
  const change = (changes: Partial<TypedCommitment>) =>
    edit({ authorizations: all.with(index, { ...commitment, ...changes }) });
  /** Named by its path, so that a refusal leads to it. */
  const nameOf = (field: keyof TypedCommitment) => `authorizations.${index}.${field}`;
  const text = (field: Texts, label: string, more: { type?: string; placeholder?: string } = {}) => (
    <Field label={label} error={errorOf(nameOf(field))}>
      <Input
        {...more}
        name={nameOf(field)}
        value={commitment[field]}
        onChange={({ target }) => {
          const isApproval = field === 'source' || field === 'approvedBy';
          change({ [field]: target.value, ...(isApproval && { approvedAt: new Date().toISOString() }) });
        }}
      />
    </Field>
  );
  const amount = (field: Amounts, label: string, unit?: string) => (
    <Field label={label} error={errorOf(nameOf(field))}>
      <AmountInput
        whole={field !== 'unitPrice' && field !== 'discountPercent'}
        name={nameOf(field)}
        unit={unit}
        value={commitment[field]}
        onChange={(value) => change({ [field]: value })}
      />
    </Field>
  );

  return (
    <Section title={`授权 ${index + 1}`}>
      <Fields size="wide">
        <Field label="授权事项">
          <Select value={kind} onChange={({ target }) => change({ kind: target.value as Kind })}>
            {Object.entries(kinds).map(([value, label]) => (
              <option key={value} value={value}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="产品" error={errorOf(nameOf('productId'))}>
          <Select
            name={nameOf('productId')}
            value={commitment.productId}
            onChange={({ target }) => change({ productId: target.value })}
          >
            <option value="">请选择产品</option>
            {products
              .filter(({ id, status }) => status === 'active' || id === commitment.productId)
              .map(({ id, model, name }) => (
                <option key={id} value={id}>
                  {model} · {name}
                </option>
              ))}
          </Select>
        </Field>
        <Field label="账号范围">
          <Select
            value={commitment.accountId ?? ''}
            onChange={({ target }) => change({ accountId: target.value || null })}
          >
            <option value="">所选接待账号通用</option>
            {accounts.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="计价／数量单位">
          <Select
            value={commitment.unit}
            onChange={({ target }) => change({ unit: target.value as ReceptionUnit })}
          >
            {Object.entries(units).map(([unit, label]) => (
              <option key={unit} value={unit}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
        {amount('quantityMin', '最小适用数量', units[commitment.unit])}
        {amount('quantityMax', '最大适用数量', units[commitment.unit])}
      </Fields>
      <Fields size="wide">
        {(kind === 'price' || kind === 'discount') && (
          <>
            <Field label="币种" error={errorOf(nameOf('currency'))}>
              <Input
                name={nameOf('currency')}
                maxLength={3}
                placeholder="如 USD"
                value={commitment.currency ?? ''}
                onChange={({ target }) => change({ currency: target.value.toUpperCase() || null })}
              />
            </Field>
            {amount('unitPrice', kind === 'price' ? '批准单价' : '批准后的单价')}
            <Field label="交付条款">
              <Select
                value={commitment.incoterm ?? ''}
                onChange={({ target }) => change({ incoterm: (target.value || null) as Incoterm | null })}
              >
                <option value="">请选择条款</option>
                {(commitment.incoterm === 'FAS' ? incoterms : terms).map((term) => (
                  <option key={term} value={term}>
                    {term}
                  </option>
                ))}
              </Select>
            </Field>
            {text('quoteNumber', '关联已发报价（可选）')}
          </>
        )}
        {kind === 'discount' && amount('discountPercent', '批准折扣（%）', '%')}
        {kind === 'leadTime' && amount('leadDays', '批准交期（天）', '天')}
        {kind === 'stock' && amount('stockQuantity', '批准可供数量', units[commitment.unit])}
        {kind === 'certification' && text('certification', '批准对外声明的认证')}
        {text('approvedBy', '批准人')}
        {text('source', '批准来源', { placeholder: '批准文件／记录编号' })}
        {text('validFrom', '生效日期', { type: 'date' })}
        {text('validUntil', '失效日期', { type: 'date' })}
      </Fields>
      <div>
        <Button size="small" onClick={() => edit({ authorizations: all.toSpliced(index, 1) })}>
          撤销此授权
        </Button>
      </div>
    </Section>
  );
}
