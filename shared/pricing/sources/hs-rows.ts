import { compareCodeUnits } from '../../text.ts';

// What the customs tariff service answers to a keyword.

/** A code with a rebate rate that may be used. */
export interface HsMatch {
  code: string;
  name: string;
  rebateRate: number;
  regulatory?: string;
  units?: string;
}

export const isHsCode = (code: string) => /^\d{8,10}$/.test(code);

/** From "13%". A bare number or an empty text is no rate: it would read as a rebate of 0. */
export function parsePercent(text: unknown): number | null {
  const digits = typeof text === 'string' && /(?<!\d)(\d+(?:\.\d+)?)\s*%/.exec(text)?.[1];
  const percent = digits ? Number(digits) : Number.NaN;
  return percent <= 100 ? percent : null;
}

/** The first of these fields that holds anything, trimmed; else an empty text. */
export function rowText(row: Record<string, unknown>, ...fields: string[]): string {
  const texts = fields.map((field) => String(row[field] ?? '').trim());
  return texts.find(Boolean) ?? '';
}

export function isRow(row: unknown): row is Record<string, unknown> {
  return typeof row === 'object' && row !== null;
}

/** Codes named like the keyword come first. */
export function parseHsciqRows(rows: unknown, keyword: string): HsMatch[] {
  if (!Array.isArray(rows)) return [];
  const wanted = keyword.trim().toLowerCase();
  const rank = ({ name }: HsMatch) => Number(!name.toLowerCase().includes(wanted));
  return rows
    .flatMap((row) => (isRow(row) && row.Status !== 2 ? (matchOf(row) ?? []) : []))
    .toSorted((a, b) => rank(a) - rank(b) || compareCodeUnits(a.code, b.code));
}

function matchOf(row: Record<string, unknown>): HsMatch | null {
  const code = rowText(row, 'HSCode');
  const rebateRate = parsePercent(rowText(row, 'ExportTaxRebateRate', 'exporttaxrebates'));
  if (!isHsCode(code) || rebateRate === null) return null;
  const regulatory = rowText(row, 'Regulatory', 'regulatory');
  const units = rowText(row, 'Units', 'unitofmeasure');
  return {
    code,
    name: rowText(row, 'HSName', 'InstanceName'),
    rebateRate,
    ...(regulatory && { regulatory }),
    ...(units && { units }),
  };
}
