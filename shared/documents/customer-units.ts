import { rebateUnit } from '../pricing/customer-rebate.ts';
import type { DocumentPayload } from './document-payload.ts';

/** Units as the trade abroad writes them. */
const abroad: Record<string, string> = {
  件: 'pcs',
  个: 'pcs',
  只: 'pcs',
  支: 'pcs',
  条: 'pcs',
  张: 'pcs',
  片: 'pcs',
  块: 'pcs',
  把: 'pcs',
  根: 'pcs',
  本: 'pcs',
  粒: 'pcs',
  颗: 'pcs',
  枚: 'pcs',
  台: 'units',
  辆: 'units',
  套: 'sets',
  双: 'pairs',
  对: 'pairs',
  打: 'dozen',
  箱: 'cartons',
  盒: 'boxes',
  瓶: 'bottles',
  卷: 'rolls',
  袋: 'bags',
  包: 'packs',
  捆: 'bundles',
  桶: 'drums',
  罐: 'cans',
  米: 'm',
  平方米: 'm²',
  立方米: 'm³',
  克: 'g',
  千克: 'kg',
  公斤: 'kg',
  吨: 't',
  升: 'L',
};

const unitAbroad = (unit: string) => abroad[unit.trim()] ?? unit;

/** What a customer gets to read. Products are kept in Chinese units, which nobody abroad can read. */
export function inCustomerUnits(payload: DocumentPayload): DocumentPayload {
  if (payload.language === 'zh') return payload;
  return {
    ...payload,
    lines: payload.lines.map((line) => ({ ...line, unit: unitAbroad(line.unit) })),
    // The stored clause stays as it was made: a later quotation finds it by its words.
    shippingTerms: payload.shippingTerms.replace(rebateUnit, unitAbroad),
  };
}
