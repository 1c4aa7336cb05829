import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import { type DocumentType, hasPrices } from '../../../shared/documents/document-types.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { Section } from '../../ui/editor.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import type { PayloadFieldsProps } from './document-head.tsx';
import { PaymentTermsField } from './payment-terms-field.tsx';

type TextFieldOf<Fields> = {
  [Name in keyof Fields]-?: string extends Fields[Name] ? Name : never;
}[keyof Fields];

interface TermField {
  name: TextFieldOf<DocumentPayload>;
  label: string;
  limit: number;
  isLong?: boolean;
}

/** What a document of the type says of delivery and payment, in its order. */
function termFields(type: DocumentType, lines: DocumentPayload['lines']): TermField[] {
  const destination = isSoldAtFactory(lines) ? '工厂交货地点（EXW）' : '交付地点 / 目的港';
  const payment: TermField[] = [
    { name: 'bankName', label: '收款行', limit: 300 },
    { name: 'bankAccount', label: '账号', limit: 200 },
    { name: 'swift', label: 'SWIFT', limit: 100 },
    { name: 'settlementInstructions', label: '收款安排（可另行提供银行资料）', limit: 2000 },
    { name: 'shippingTerms', label: '补充交易条款 / 装运条款', limit: 4000, isLong: true },
  ];
  return [
    { name: 'shipment', label: '装运期', limit: 2000 },
    { name: 'loadingPort', label: '装运港', limit: 200 },
    { name: 'destination', label: destination, limit: 200 },
    { name: 'countryOfOrigin', label: '原产地 / Country of Origin', limit: 120 },
    { name: 'leadTime', label: '交货期 / Lead Time', limit: 500 },
    { name: 'marks', label: '唛头', limit: 2000, isLong: true },
    ...(hasPrices(type) ? payment : []),
    ...(type === 'CONTRACT'
      ? [{ name: 'dispute', label: '争议解决', limit: 4000, isLong: true } as const]
      : []),
  ];
}

export function DocumentTerms({ type, payload, edit }: PayloadFieldsProps & { type: DocumentType }) {
  return (
    <Section title="条款">
      <Fields size="wide">
        <PaymentTermsField
          value={payload.payment}
          language={payload.language}
          onChange={(payment) => edit({ payment })}
        />
        {termFields(type, payload.lines).map(({ name, label, limit, isLong }) => {
          const control = {
            maxLength: limit,
            value: payload[name],
            onChange: ({ target }: { target: { value: string } }) => edit({ [name]: target.value }),
          };
          return (
            <Field key={name} label={label}>
              {isLong ? <TextArea rows={3} {...control} /> : <Input {...control} />}
            </Field>
          );
        })}
      </Fields>
    </Section>
  );
}
