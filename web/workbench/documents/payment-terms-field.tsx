import { useEffect, useRef, useState } from 'react';
import type { DocumentLanguage } from '../../../shared/documents/document-types.ts';
import {
  type PaymentTermId,
  paymentTermSelection,
  paymentTerms,
  paymentTermText,
} from '../../../shared/documents/payment-terms.ts';
import { Field, Input } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';

interface PaymentTermsFieldProps {
  value: string;
  /** Of the document: the usual terms are worded in it. */
  language: DocumentLanguage;
  onChange: (payment: string) => void;
  'aria-label'?: string;
}

/** One of the usual terms of payment, or the user's own words. */
export function PaymentTermsField({ value, language, onChange, ...rest }: PaymentTermsFieldProps) {
  const label = rest['aria-label'] ?? '付款方式';
  // Words that happen to equal a usual term stay the user's own while they are typed.
  const [typed, setTyped] = useState<string>();
  const choice = typed === value ? 'custom' : paymentTermSelection(value);
  const wording = choice === '' || choice === 'custom' ? value : paymentTermText(choice, language);

  // Only when the language changes: a document that is just read stays as it was written.
  const written = useRef(language);
  useEffect(() => {
    if (written.current === language) return;
    written.current = language;
    if (wording !== value) onChange(wording);
  }, [language]);

  function choose(next: string) {
    setTyped(next === 'custom' ? '' : undefined);
    onChange(next === '' || next === 'custom' ? '' : paymentTermText(next as PaymentTermId, language));
  }

  return (
    <>
      <Field
        label="付款方式（选填）"
        hint={choice !== '' && choice !== 'custom' && paymentTermText(choice, 'en')}
      >
        <Select aria-label={label} value={choice} onChange={({ target }) => choose(target.value)}>
          <option value="">不填写</option>
          {paymentTerms.map(({ id, zh }) => (
            <option key={id} value={id}>
              {zh}
            </option>
          ))}
          <option value="custom">自定义…</option>
        </Select>
      </Field>
      {choice === 'custom' && (
        <Field label="自定义付款方式">
          <Input
            aria-label={`${label}自定义`}
            placeholder="填写与客户约定的付款方式"
            maxLength={2000}
            value={value}
            onChange={({ target }) => {
              setTyped(target.value);
              onChange(target.value);
            }}
          />
        </Field>
      )}
    </>
  );
}
