import type { Currency } from '../../../shared/currencies.ts';
import type { DocumentLine } from '../../../shared/documents/document-payload.ts';
import type { DocumentLanguage } from '../../../shared/documents/document-types.ts';
import { formatUnitPrice } from '../../../shared/documents/price-format.ts';
import { quantityPriceExplanation, quotedQuantityPrices } from '../../../shared/documents/quantity-prices.ts';
import { formatGrouped } from '../../../shared/rounding.ts';
import { Table } from '../../ui/lists/table.tsx';

interface QuantityPricesProps {
  line: DocumentLine;
  currency: Currency;
  language: DocumentLanguage;
}

/** What the customer reads of prices at larger quantities. */
export function QuantityPrices({ line, currency, language }: QuantityPricesProps) {
  const { quantity, unit, unitPrice, model, name } = line;
  const { rows, explainDifference } = quotedQuantityPrices(line.quantityPrices, quantity, unitPrice);
  if (rows.length === 0) return null;
  const isChinese = language === 'zh';
  const heads = [
    ['QTY', '数量'],
    ['UNIT PRICE', '单价'],
    ['SAVING', '优惠'],
  ];
  return (
    <section className="stack" data-gap="tight" aria-label={`数量阶梯价 · ${model || name}`}>
      <h3 className="strong">数量阶梯价 · {model || name}</h3>
      {explainDifference && (
        <p className="soft">{quantityPriceExplanation(quantity, unit, unitPrice, currency, language)}</p>
      )}
      <Table>
        <thead>
          <tr>
            {heads.map(([english, chinese]) => (
              <th key={english}>{isChinese ? `${english} ${chinese}` : english}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ minQty, unitPrice: price, savingPercent, thisOrder }) => (
            <tr key={minQty}>
              <td>
                {formatGrouped(minQty, 0)}+ {unit}
                {thisOrder && ` · ${isChinese ? '本单' : 'this order'}`}
              </td>
              <td>
                {currency} {formatUnitPrice(price)}
              </td>
              <td>{savingPercent === null ? '—' : `${savingPercent}%`}</td>
            </tr>
          ))}
        </tbody>
      </Table>
    </section>
  );
}
