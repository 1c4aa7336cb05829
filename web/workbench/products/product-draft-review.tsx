import { useMutation } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import type { Product, ProductInput } from '../../../shared/products/product.ts';
import {
  type ImportField,
  importFieldNames,
  importFields,
  type ProductDraft,
} from '../../../shared/products/product-import.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshProducts } from '../../api/refresh.ts';
import { isRefusedAs } from '../../api/request.ts';
import { Badge } from '../../ui/badge.tsx';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { leadTo } from '../../ui/lead-to.ts';
import { AlertLine } from '../../ui/notes.tsx';
import { Select } from '../../ui/select.tsx';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';
import { checkDraft, draftTexts } from './draft-form.ts';
import { intakeMutationKey, useIsIntakeBusy } from './intake-requests.ts';
import { currencyOptions } from './product-fields.tsx';

interface ProductDraftReviewProps {
  draft: ProductDraft;
  /** Takes the draft's id while something is typed in it that isn't saved. */
  edited: Set<string>;
  /** The products that have a model already. */
  existing: (model: string) => readonly Product[];
  onConfirmed: (productId: string) => void;
  onDiscarded: () => void;
}

/** A row for a product that was found; it opens to be put right. */
export function ProductDraftReview(props: ProductDraftReviewProps) {
  const { draft, edited, existing, onConfirmed, onDiscarded } = props;
  const { id, data, sourceName, sourceType } = draft;
  const [isOpen, setIsOpen] = useState(false);
  const isBusy = useIsIntakeBusy();
  const discard = useMutation({
    mutationKey: intakeMutationKey,
    mutationFn: () => apiClient.discardProductDraft(id),
    onSettled(_, error) {
      // Of one that was confirmed elsewhere, what was typed here is all that is left to give up.
      if (!error || isRefusedAs(error, 'DRAFT_ALREADY_CONFIRMED')) {
        edited.delete(id);
        onDiscarded();
      }
      return refreshProducts();
    },
  });
  const hasPrice = sourceType !== 'website' && data.exwPrice !== null;
  return (
    <>
      <tr>
        <td>{data.model ? <LatinText text={data.model} /> : '需填写'}</td>
        <td>
          <LatinText text={data.name || '需填写品名'} />
          <p className="note">
            {data.specifications.slice(0, 100) || '待核实规格'} · {sourceName}
          </p>
          {!isOpen && knownNote(existing(data.model))}
        </td>
        <td>{hasPrice ? `${data.costCurrency} ${data.exwPrice}` : '需人工填写'}</td>
        <td>
          <Badge tone="waiting">待核实</Badge>
        </td>
        <td>
          <div className="row">
            <Button size="small" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
              核实并确认
            </Button>
            <Button
              size="small"
              kind="plain"
              busy={discard.isPending}
              // The rows below one that goes move up.
              disabled={isBusy}
              onClick={() => discard.mutate()}
            >
              放弃此条
            </Button>
          </div>
        </td>
      </tr>
      {discard.error && (
        <tr>
          <td colSpan={5}>
            <AlertLine>{discard.error.message}</AlertLine>
          </td>
        </tr>
      )}
      {isOpen && (
        <tr>
          <td colSpan={5}>
            <DraftEditor draft={draft} edited={edited} existing={existing} onConfirmed={onConfirmed} />
          </td>
        </tr>
      )}
    </>
  );
}

const costOf = ({ exwPrice, costCurrency, unit }: Product) =>
  exwPrice === null ? '未填' : `${costCurrency} ${exwPrice}/${unit}`;

const knownNote = (known: readonly Product[]) =>
  known.length > 0 && (
    <p className="note">
      已有此型号，成本 {known.map(costOf).join('、')}。请把新成本填入该产品，再放弃此条。
    </p>
  );

/** Up to the price: what nearly every draft needs. */
const mainFields = importFieldNames.slice(0, importFieldNames.indexOf('packagingCost'));
const moreFields = importFieldNames.slice(mainFields.length);

function DraftEditor({ draft, edited, existing, onConfirmed }: Omit<ProductDraftReviewProps, 'onDiscarded'>) {
  const found = draftTexts(draft.data);
  const [texts, setTexts] = useState(found);
  const [fault, setFault] = useState('');
  const form = useRef<HTMLFormElement>(null);
  const { input, problems } = checkDraft(draft.data, texts);
  const isDirty = JSON.stringify(texts) !== JSON.stringify(found);
  const confirmation = useMutation({
    mutationKey: intakeMutationKey,
    mutationFn: (reviewed: ProductInput) => apiClient.confirmProductDraft(draft.id, reviewed),
    onSuccess({ productId }) {
      edited.delete(draft.id);
      onConfirmed(productId);
    },
    onSettled: refreshProducts,
  });
  useUnsavedChangesGuard(isDirty, confirmation.isPending, '产品草稿', () => setTexts(found));
  useEffect(() => {
    if (isDirty) edited.add(draft.id);
    return () => void edited.delete(draft.id);
  }, [isDirty, edited, draft.id]);

  function submit() {
    const wrong = importFieldNames.find((field) => problems.has(field));
    if (input) confirmation.mutate(input);
    else if (wrong) {
      setFault(`${importFields[wrong]}：${problems.get(wrong)}`);
      leadTo(form.current?.querySelector(`[name="${wrong}"]`));
    } else setFault([...problems.values()][0] ?? '');
  }

  const controls = (fields: ImportField[]) => (
    <Fields>
      {fields.map((field) => (
        <DraftField
          key={field}
          field={field}
          value={texts[field]}
          problem={problems.get(field)}
          onChange={(value) => {
            setFault('');
            setTexts({ ...texts, [field]: value });
          }}
        />
      ))}
    </Fields>
  );
  return (
    <form
      ref={form}
      className="stack"
      aria-label={`核实 ${draft.data.model || draft.data.name}`}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        submit();
      }}
    >
      <p className="note">
        所有字段可逐项核实和修改。官网价格需人工填写，利润与底线不会从官网或模型自动推断。
      </p>
      {knownNote(existing(texts.model))}
      {controls(mainFields)}
      <Fold
        title="费用、利润、装箱与附件"
        summary={`已填 ${moreFields.filter((field) => !['', '0'].includes(texts[field])).length} 项`}
      >
        {controls(moreFields)}
      </Fold>
      {(fault || confirmation.error) && <AlertLine>{fault || confirmation.error?.message}</AlertLine>}
      <div className="row">
        <Button type="submit" kind="primary" busy={confirmation.isPending}>
          {confirmation.isPending ? '正在确认…' : '确认此条入库'}
        </Button>
      </div>
    </form>
  );
}

interface DraftFieldProps {
  field: ImportField;
  value: string;
  problem: string | undefined;
  onChange: (value: string) => void;
}

function DraftField({ field, value, problem, onChange }: DraftFieldProps) {
  const control = {
    name: field,
    value,
    onChange: ({ target }: { target: { value: string } }) => onChange(target.value),
  };
  const isLong = field === 'specifications';
  return (
    <Field label={importFields[field]} error={problem} {...(isLong && { span: 'all' })}>
      {isLong ? (
        <TextArea {...control} />
      ) : field === 'costCurrency' ? (
        <Select {...control}>
          {!(value in currencyOptions) && <option>{value}</option>}
          {Object.entries(currencyOptions).map(([code, name]) => (
            <option key={code} value={code}>
              {name}
            </option>
          ))}
        </Select>
      ) : (
        <Input {...control} />
      )}
    </Field>
  );
}
