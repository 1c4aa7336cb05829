import { dateAfter } from '../../../../shared/calendar-day.ts';
import type { Currency } from '../../../../shared/currencies.ts';
import {
  type DocumentLanguage,
  documentLanguageNames,
  documentLanguages,
} from '../../../../shared/documents/document-types.ts';
import { leadsToSupplier } from '../../../../shared/documents/supplier-place.ts';
import { documentDay } from '../../../../shared/documents/validity.ts';
import type { DeliveryPlace } from '../../../../shared/pricing/delivery-places.ts';
import { TextButton } from '../../../ui/button.tsx';
import { CurrencySelect } from '../../../ui/currency-select.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import { PaymentTermsField } from '../../documents/payment-terms-field.tsx';
import { DeliveryPlaceSelect } from '../delivery-place-select.tsx';
import styles from './new-quotation.module.css';
import {
  type ChangeWork,
  type Deal,
  distinct,
  type Known,
  type Work,
  withDeliveryPlace,
  withDestination,
  withTerms,
} from './working-state.ts';

const destinationLabels: Record<DeliveryPlace, string> = {
  factory: '工厂交货地址（EXW 命名地点）',
  domestic: '国内收货地址',
  originPort: '起运港 / 交货地点',
  destinationPort: '目的港',
  door: '客户收货地址',
};

interface TradeTermsProps {
  work: Work;
  deal: Deal;
  known: Known;
  change: ChangeWork;
  /** Opens the chat to take an address from it. */
  onPickAddress: () => void;
}

/** What customer and seller agree on beside the price. */
export function TradeTerms({ work, deal, known, change, onPickAddress }: TradeTermsProps) {
  const { defaults, ownOrigins } = known;
  const { terms } = work;
  const { deliveryPlace, destination, factories, payment } = deal;
  const setTerms = (changes: Parameters<typeof withTerms>[1]) => change((last) => withTerms(last, changes));
  const setDestination = (place: string) => change((last) => withDestination(last, deliveryPlace, place));
  // An address needs more room than the name of a port.
  const isPort = deliveryPlace === 'originPort' || deliveryPlace === 'destinationPort';
  const ownPlaces = [defaults?.seller.address ?? '', ...ownOrigins.map(({ address }) => address)];
  const isSuppliers =
    deliveryPlace === 'factory' && leadsToSupplier(destination, { origins: factories, ownPlaces });
  const usualDay = dateAfter(documentDay(), defaults?.validityDays ?? 15);
  return (
    <div className={styles.pair}>
      <div className={isPort ? undefined : styles.wholeRow}>
        <DeliveryPlaceSelect
          value={deliveryPlace}
          onChange={(place) => change((last) => withDeliveryPlace(last, place, deal))}
        />
      </div>
      <Field
        label={destinationLabels[deliveryPlace]}
        // Also of one that was taken from the chat, or typed for this place before.
        error={destination.trim().length > 200 && '最多 200 个字'}
        {...(!isPort && { span: 'all' })}
      >
        <Input
          aria-label="报价目的地"
          placeholder="填写本次交付地点"
          maxLength={200}
          value={destination}
          onChange={({ target }) => setDestination(target.value)}
        />
      </Field>
      {isSuppliers && (
        <div className={styles.wholeRow}>
          <StatusLine tone="attention">
            客户会在单据上看到这个产品发货地；若是供应商的地址，请改填自己的交货地点。
          </StatusLine>
        </div>
      )}
      {deliveryPlace === 'factory' && (
        <Field
          label="选用已保存的工厂地址"
          span="all"
          hint="优先使用产品默认发货地，其次使用业务默认工厂；卖方注册地址另行保留。"
          error={factories.length > 1 && '产品来自不同工厂，请明确选择本单交货工厂，或拆分报价。'}
        >
          <Select value="" onChange={({ target }) => setDestination(target.value)}>
            <option value="">选择工厂或直接填写本单地址</option>
            {distinct([...factories, ...ownOrigins.map(({ address }) => address)]).map((address) => (
              <option key={address} value={address}>
                {address}
              </option>
            ))}
          </Select>
        </Field>
      )}
      {work.conversationId && (
        <div className={styles.wholeRow}>
          {work.addressSource ? (
            <StatusLine tone="good">已由你确认采用聊天地址 · 可继续修改</StatusLine>
          ) : (
            <TextButton onClick={onPickAddress}>从聊天选取地址</TextButton>
          )}
        </div>
      )}
      <Field label="报价币种">
        <CurrencySelect
          value={deal.currency}
          onChange={(currency: Currency) => change((last) => ({ ...last, currency }))}
        />
      </Field>
      <Field label="单据语言">
        <Select
          value={deal.language}
          onChange={({ target }) =>
            change((last) => ({ ...last, language: target.value as DocumentLanguage }))
          }
        >
          {documentLanguages.map((language) => (
            <option key={language} value={language}>
              {documentLanguageNames[language]}
            </option>
          ))}
        </Select>
      </Field>
      <PaymentTermsField
        aria-label="报价付款方式"
        value={payment}
        language={deal.language}
        onChange={(next) => setTerms({ payment: next })}
      />
      <Field label="交期">
        <Input
          maxLength={500}
          value={terms.leadTime ?? (terms.shipment || defaults?.leadTime || defaults?.shipment || '')}
          onChange={({ target }) => setTerms({ leadTime: target.value })}
        />
      </Field>
      <Field label="有效期">
        <Input
          type="date"
          value={terms.validUntil ?? ''}
          usual={usualDay}
          onChange={({ target }) => setTerms({ validUntil: target.value || undefined })}
        />
      </Field>
      <p className={`note ${styles.wholeRow}`}>
        付款条件：{payment || '待填写'}
        。请按实际采购、生产和回款安排复核各产品资金占用天数；修改付款后需重新确认价格，账期不会自动换算为融资天数。
      </p>
    </div>
  );
}
