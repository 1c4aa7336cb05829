import { useQuery } from '@tanstack/react-query';
import type { Currency } from '../../../shared/currencies.ts';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import {
  type DocumentLanguage,
  documentLanguageNames,
  documentLanguages,
} from '../../../shared/documents/document-types.ts';
import { type Incoterm, incoterms } from '../../../shared/pricing/incoterm-fees.ts';
import { queries } from '../../api/query-table.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { CurrencySelect } from '../../ui/currency-select.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Select } from '../../ui/select.tsx';
import { PaymentTermsField } from '../../workbench/documents/payment-terms-field.tsx';
import { SectionForm } from '../business/section-form.tsx';
import { useDocumentSettingsForm } from './use-document-settings-form.ts';

/** What new documents start with; those that there are stay as they are. */
export function DocumentDefaults() {
  const { data: settings, error, isFetching, refetch } = useQuery(queries.documentDefaults);
  if (settings) return <DefaultsForm settings={settings} />;
  if (error) return <LoadError message={error.message} busy={isFetching} onRetry={refetch} />;
  return <StatusLine busy>正在读取单据默认…</StatusLine>;
}

type TextField = Exclude<
  keyof DocumentSettings,
  'currency' | 'incoterm' | 'language' | 'validityDays' | 'seller' | 'payment'
>;

const textFields: { name: TextField; label: string; isLong?: boolean }[] = [
  { name: 'shipment', label: '装运期' },
  { name: 'loadingPort', label: '装运港' },
  { name: 'destination', label: '目的港' },
  { name: 'marks', label: '唛头', isLong: true },
  { name: 'bankName', label: '收款行' },
  { name: 'bankAccount', label: '收款账号' },
  { name: 'swift', label: 'SWIFT' },
  { name: 'settlementInstructions', label: '收款安排（信用证 / 银行资料另行提供）', isLong: true },
  { name: 'shippingTerms', label: '装运条款', isLong: true },
  { name: 'dispute', label: '争议解决', isLong: true },
  { name: 'countryOfOrigin', label: '原产地' },
  { name: 'buyerReference', label: '客户参考号' },
  { name: 'leadTime', label: '交货期' },
];

const sellerFields = [
  ['name', '卖方名称'],
  ['address', '卖方地址'],
  ['contact', '卖方联系信息'],
] as const;

function DefaultsForm({ settings }: { settings: DocumentSettings }) {
  const form = useDocumentSettingsForm(settings);
  const { data, edit, errorOf } = form;
  return (
    <SectionForm
      id="document-defaults"
      title="单据默认"
      label="单据默认"
      form={form}
      isReady={form.isReady}
      saveLabel="保存单据默认"
      savedText="已保存提交时的单据默认，后续修改请另行保存"
      inside
    >
      <p className="note">仅用于新单据。已生成的快照和历史版本不随设置改变。</p>
      <Fields size="wide">
        <Field label="默认币种">
          <CurrencySelect value={data.currency} onChange={(currency: Currency) => edit({ currency })} />
        </Field>
        <Field label="默认术语">
          <Select
            value={data.incoterm}
            onChange={({ target }) => edit({ incoterm: target.value as Incoterm })}
          >
            {incoterms.map((term) => (
              <option key={term}>{term}</option>
            ))}
          </Select>
        </Field>
        <Field label="默认有效期（天）" error={errorOf('validityDays')}>
          <AmountInput
            whole
            name="validityDays"
            value={data.validityDays}
            onChange={(validityDays) => edit({ validityDays })}
          />
        </Field>
        <Field label="单据语言">
          <Select
            value={data.language}
            onChange={({ target }) => edit({ language: target.value as DocumentLanguage })}
          >
            {documentLanguages.map((code) => (
              <option key={code} value={code}>
                {documentLanguageNames[code]}
              </option>
            ))}
          </Select>
        </Field>
        {sellerFields.map(([name, label]) => (
          <Field key={name} label={label} error={errorOf(`seller.${name}`)}>
            <Input
              name={`seller.${name}`}
              value={data.seller[name]}
              onChange={({ target }) => edit({ seller: { ...data.seller, [name]: target.value } })}
            />
          </Field>
        ))}
        <PaymentTermsField
          aria-label="默认付款方式"
          value={data.payment}
          language={data.language}
          onChange={(payment) => edit({ payment })}
        />
        {textFields.map(({ name, label, isLong }) => {
          const control = {
            name,
            value: data[name],
            onChange: ({ target }: { target: { value: string } }) => edit({ [name]: target.value }),
          };
          return (
            <Field key={name} label={`默认${label}`} error={errorOf(name)} {...(isLong && { span: 'all' })}>
              {isLong ? <TextArea rows={3} {...control} /> : <Input {...control} />}
            </Field>
          );
        })}
      </Fields>
      <p className="note">
        HS 编码在产品资料中维护，商品行自动带入，产品未填则留空。原产地与公司资料共用，未设置的新单据采用
        China。
      </p>
    </SectionForm>
  );
}
