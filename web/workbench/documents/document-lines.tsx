import { type ComponentProps, useId, useState } from 'react';
import type { DocumentLine } from '../../../shared/documents/document-payload.ts';
import { hasExchangeRate, hasPrices } from '../../../shared/documents/document-types.ts';
import { documentExchangeText } from '../../../shared/documents/exchange-rate-text.ts';
import { formatAmount, formatUnitPrice } from '../../../shared/documents/price-format.ts';
import { type Incoterm, incoterms } from '../../../shared/pricing/incoterm-fees.ts';
import { apiClient } from '../../api/api-client.ts';
import { useGlossaryShorts } from '../../panels/knowledge/use-glossary-shorts.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Check } from '../../ui/check.tsx';
import { Input, TextArea } from '../../ui/field.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { Select } from '../../ui/select.tsx';
import styles from './document-editor.module.css';
import { QuantityPrices } from './quantity-prices.tsx';
import type { DocumentEditing } from './use-document-editing.ts';

/** The goods with their prices, or in a packing list with their cartons, and what they come to. */
export function DocumentLines({ editing }: { editing: DocumentEditing }) {
  const { payload, preview, type, edit } = editing;
  const { currency, language } = payload;
  const isPackingList = !hasPrices(type);
  const exchange = hasExchangeRate(type) ? documentExchangeText(payload.exchangeRate, language) : '';
  return (
    <div className="stack">
      <div className={styles.lines}>
        <Table aria-label="产品">
          <thead>
            <tr>
              <th className={styles.model}>型号</th>
              <th>品名 / 规格</th>
              <th className={`${styles.count} ${styles.amount}`}>数量 / 单位</th>
              {isPackingList ? <PackingHeads /> : <PriceHeads />}
            </tr>
          </thead>
          <tbody>
            {payload.lines.map((line, index) => (
              <Line key={index} editing={editing} line={line} index={index} />
            ))}
          </tbody>
        </Table>
      </div>
      <div className="spread">
        <div className="stack" data-gap="tight">
          {type === 'QUOTATION' && (
            <Check
              checked={payload.showQuantityPrices}
              onChange={({ target }) => edit({ showQuantityPrices: target.checked })}
            >
              显示阶梯价
            </Check>
          )}
          {payload.freightStatement && <p className={styles.freight}>{payload.freightStatement}</p>}
          {exchange && <p className="soft">{exchange}</p>}
        </div>
        <p className="no-wrap">
          {isPackingList ? (
            <span className={styles.total}>
              {preview.totalCartons} CTNS · {preview.totalCbm} CBM
            </span>
          ) : (
            <>
              <span className="soft">{currency}</span>{' '}
              <span className={styles.total}>{formatAmount(preview.total, currency)}</span>
            </>
          )}
        </p>
      </div>
      {type === 'QUOTATION' &&
        payload.showQuantityPrices &&
        payload.lines.map(
          (line, index) =>
            // On another term they don't come along.
            line.incoterm === editing.stored.payload.lines[index]?.incoterm && (
              <QuantityPrices key={index} line={line} currency={currency} language={language} />
            ),
        )}
    </div>
  );
}

const PriceHeads = () => (
  <>
    <th className={styles.term}>术语</th>
    <th className={`${styles.count} ${styles.amount}`}>单价</th>
    <th className={styles.amount}>小计</th>
  </>
);

const PackingHeads = () => (
  <>
    <th className={styles.model}>每箱数量 / 箱规</th>
    <th className={styles.count}>箱数 / 每箱 CBM</th>
    <th className={styles.count}>净重 / 毛重 kg</th>
    <th className={styles.count}>总体积 CBM</th>
  </>
);

interface LineProps {
  editing: DocumentEditing;
  line: DocumentLine;
  index: number;
}

function Line({ editing, line, index }: LineProps) {
  const { type, preview, payload } = editing;
  const change = (changes: Partial<DocumentLine>) => editing.editLine(index, changes);
  const hsCodeId = useId();
  return (
    <tr>
      <td>
        <div className="stack" data-gap="tight">
          <Input
            aria-label="型号"
            maxLength={120}
            value={line.model}
            onChange={({ target }) => change({ model: target.value })}
          />
          {type === 'QUOTATION' && line.mainImage && <DocumentLineImage id={line.mainImage} />}
        </div>
      </td>
      <td className={styles.specifications}>
        <div className="stack" data-gap="tight">
          <Input
            aria-label="品名"
            maxLength={200}
            value={line.name}
            onChange={({ target }) => change({ name: target.value })}
          />
          <TextArea
            aria-label="规格"
            rows={2}
            maxLength={2000}
            value={line.specifications}
            onChange={({ target }) => change({ specifications: target.value })}
          />
          <div className="row">
            <label className="soft no-wrap" htmlFor={hsCodeId}>
              HS Code
            </label>
            <Input
              id={hsCodeId}
              maxLength={40}
              value={line.lineLevelHsCode}
              onChange={({ target }) => change({ lineLevelHsCode: target.value })}
            />
          </div>
        </div>
      </td>
      <td>
        <NumberInput
          whole
          aria-label="数量"
          unit={<span title="单位换算请在产品维护核对每箱件数与价格后重新报价">{line.unit}</span>}
          value={line.quantity}
          onChange={(quantity) => change({ quantity })}
        />
      </td>
      {!hasPrices(type) ? (
        <PackingCells line={line} change={change} />
      ) : (
        <>
          <td>
            <IncotermSelect value={line.incoterm} onChange={(incoterm) => change({ incoterm })} />
          </td>
          <td>
            <NumberInput
              aria-label="单价"
              title={Number.isNaN(line.unitPrice) ? undefined : formatUnitPrice(line.unitPrice)}
              value={line.unitPrice}
              onChange={(unitPrice) => change({ unitPrice })}
            />
          </td>
          <td className={styles.sum}>
            {formatAmount(preview.lines[index]?.subtotal ?? line.subtotal, payload.currency)}
          </td>
        </>
      )}
    </tr>
  );
}

interface CellsProps {
  line: DocumentLine;
  change: (changes: Partial<DocumentLine>) => void;
}

function PackingCells({ line, change }: CellsProps) {
  const number = (field: PackingNumber, label: string) => (
    <NumberInput
      whole={field === 'cartonQty' || field === 'cartons'}
      aria-label={label}
      value={line[field]}
      onChange={(value) => change({ [field]: value })}
    />
  );
  return (
    <>
      <td>
        <div className="stack" data-gap="tight">
          {number('cartonQty', '每箱数量')}
          <Input
            aria-label="箱规"
            placeholder="箱规"
            maxLength={120}
            value={line.cartonSize}
            onChange={({ target }) => change({ cartonSize: target.value })}
          />
        </div>
      </td>
      <td>
        <div className="stack" data-gap="tight">
          {number('cartons', '箱数')}
          {number('cbm', '每箱 CBM')}
        </div>
      </td>
      <td>
        <div className="stack" data-gap="tight">
          {number('netWeight', '净重 kg')}
          {number('grossWeight', '毛重 kg')}
        </div>
      </td>
      <td>{number('totalCbm', '总体积 CBM')}</td>
    </>
  );
}
type PackingNumber = 'cartonQty' | 'cartons' | 'cbm' | 'netWeight' | 'grossWeight' | 'totalCbm';

interface IncotermSelectProps {
  value: Incoterm;
  onChange: (term: Incoterm) => void;
}

function IncotermSelect({ value, onChange }: IncotermSelectProps) {
  const hints = useGlossaryShorts();
  return (
    <Select aria-label="术语" value={value} onChange={({ target }) => onChange(target.value as Incoterm)}>
      {incoterms.map((term) => (
        <option key={term} value={term}>
          {[term, hints.get(term)].filter(Boolean).join(' — ')}
        </option>
      ))}
    </Select>
  );
}

interface NumberInputProps extends Omit<ComponentProps<typeof AmountInput>, 'value' | 'onChange'> {
  value: number;
  onChange: (value: number) => void;
}

/** A number that the document can't do without: a field left empty holds none, and keeps it from being saved. */
function NumberInput({ value, onChange, ...rest }: NumberInputProps) {
  return (
    <AmountInput
      {...rest}
      value={Number.isNaN(value) ? null : value}
      onChange={(typed) => onChange(typed ?? Number.NaN)}
    />
  );
}

function DocumentLineImage({ id }: { id: string }) {
  const [isMissing, setIsMissing] = useState(false);
  if (isMissing) return null;
  return (
    <img
      className={styles.picture}
      src={apiClient.productImageUrl(`/api/v1/workbench/product-images/${id}.jpg`)}
      alt="产品主图"
      onError={() => setIsMissing(true)}
    />
  );
}
