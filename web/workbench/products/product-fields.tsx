import type { ComponentProps, ReactNode } from 'react';
import { currencyNames } from '../../../shared/currencies.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Field, Input, TextArea } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';
import type { ProductForm } from './product-form.ts';
import { type ProductField, productFieldLabels } from './product-labels.ts';
import { useProductFields } from './use-product-form.ts';

// One field of the product around it. Its name is how the editor finds it.

type FieldOf<Value> = {
  [Name in ProductField]: ProductForm[Name] extends Value ? Name : never;
}[ProductField];

interface Look extends Pick<ComponentProps<typeof Field>, 'span' | 'hint'> {
  label?: ReactNode;
}

interface TextFieldProps extends Look {
  name: FieldOf<string>;
  type?: 'date';
}

export function TextField({ name, type, label = productFieldLabels[name], ...look }: TextFieldProps) {
  const { form, edit, problemOf } = useProductFields();
  return (
    <Field {...look} label={label} error={problemOf(name)}>
      <Input
        name={name}
        type={type}
        value={form[name]}
        onChange={(event) => edit({ [name]: event.target.value })}
      />
    </Field>
  );
}

export function LongTextField({
  name,
  rows,
  label = productFieldLabels[name],
  ...look
}: Look & { name: FieldOf<string>; rows?: number }) {
  const { form, edit, problemOf } = useProductFields();
  return (
    <Field span="all" {...look} label={label} error={problemOf(name)}>
      <TextArea
        name={name}
        rows={rows}
        value={form[name]}
        onChange={(event) => edit({ [name]: event.target.value })}
      />
    </Field>
  );
}

interface NumberFieldProps extends Look {
  name: FieldOf<number | null>;
  unit?: ReactNode;
  whole?: boolean;
}

export function NumberField({
  name,
  unit,
  whole = false,
  label = productFieldLabels[name],
  ...look
}: NumberFieldProps) {
  const { form, edit, problemOf } = useProductFields();
  return (
    <Field {...look} label={label} error={problemOf(name)}>
      <AmountInput
        whole={whole}
        name={name}
        unit={unit}
        value={form[name]}
        onChange={(value) => edit({ [name]: value })}
      />
    </Field>
  );
}

interface ChoiceFieldProps extends Look {
  name: 'status' | 'profitMode' | 'costCurrency';
  options: Record<string, string>;
}

export function ChoiceField({ name, options, label = productFieldLabels[name], ...look }: ChoiceFieldProps) {
  const { form, edit, problemOf } = useProductFields();
  return (
    <Field {...look} label={label} error={problemOf(name)}>
      <Select name={name} value={form[name]} onChange={(event) => edit({ [name]: event.target.value })}>
        {Object.entries(options).map(([value, text]) => (
          <option key={value} value={value}>
            {text}
          </option>
        ))}
      </Select>
    </Field>
  );
}

export const currencyOptions = Object.fromEntries(
  Object.entries(currencyNames).map(([code, name]) => [code, `${code} ${name}`]),
);

interface LinesFieldProps extends Look {
  name: 'images' | 'videos' | 'docs' | 'prohibited';
  lines?: string[];
  onChange?: (lines: string[]) => void;
}

/** One entry a line. */
export function LinesField({
  name,
  lines,
  onChange,
  label = productFieldLabels[name],
  ...look
}: LinesFieldProps) {
  const { form, edit, problemOf } = useProductFields();
  return (
    <Field span="all" {...look} label={label} error={problemOf(name)}>
      <TextArea
        name={name}
        value={(lines ?? form[name]).join('\n')}
        onChange={({ target }) => {
          const next = target.value === '' ? [] : target.value.split('\n');
          if (onChange) onChange(next);
          else edit({ [name]: next });
        }}
      />
    </Field>
  );
}
