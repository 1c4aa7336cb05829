import { isHsCode, isRow, parsePercent, rowText } from './hs-rows.ts';

// Codes that the tariff service offers for a keyword. Only the detail of a code gives a rate that may be used.

export interface HsCandidate {
  code: string;
  name: string;
  /** A product that the service files under the code. */
  example: string;
  rebateRate: number | null;
  regulatory: string;
  expired: boolean;
  /** Why it can't be chosen; else empty. */
  disabledReason: string;
}

export interface HsCodeDetail {
  code: string;
  name: string;
  rebateRate: number;
  vatRate: number;
  /** The import duty of most countries. */
  mfnRate: number;
  regulatory?: string;
  units?: string;
}

export interface HsSearch {
  candidates: HsCandidate[];
  source: 'missing' | 'unavailable' | 'automatic';
  message: string;
}

/** A code whose rate the tariff service has confirmed. */
export interface VerifiedHsCode {
  code: string;
  name: string;
  rebateRate: number;
  regulatory: string;
  reason: string;
  source: 'automatic';
}

export interface HsVerification {
  candidate: VerifiedHsCode | null;
  /** The confirmed rate is another than the one that was shown. */
  changed: boolean;
  source: HsSearch['source'];
  message: string;
}

export interface RebateLookup {
  candidates: VerifiedHsCode[];
  source: 'missing' | 'automatic';
  message: string;
}

const MOST_CANDIDATES = 10;
const EXPIRED = 2;

/** The closest first, each code once; those that can't be chosen stand last. */
export function hsCandidates(rows: readonly unknown[], keyword: string): HsCandidate[] {
  const rank = ({ disabledReason, example, name }: HsCandidate) => {
    const distance = example === keyword ? 0 : `${example}\n${name}`.includes(keyword) ? 1 : 2;
    return distance + (disabledReason ? 10 : 0);
  };
  const sorted = rows
    .flatMap((row) => (isRow(row) ? (candidateOf(row) ?? []) : []))
    .toSorted((a, b) => rank(a) - rank(b));
  return sorted
    .filter(({ code }, index) => sorted.findIndex((other) => other.code === code) === index)
    .slice(0, MOST_CANDIDATES);
}

function candidateOf(row: Record<string, unknown>): HsCandidate | null {
  const code = rowText(row, 'HSCode');
  if (!isHsCode(code)) return null;
  const rebateRate = parsePercent(rowText(row, 'ExportTaxRebateRate', 'exporttaxrebates'));
  const expired = Number(row.Status) === EXPIRED;
  return {
    code,
    name: rowText(row, 'HSName', 'Name'),
    example: rowText(row, 'InstanceName'),
    rebateRate,
    regulatory: rowText(row, 'Regulatory', 'regulatory') || '未列明',
    expired,
    disabledReason: expired ? '编码已过期' : rebateRate === null ? '退税率缺失' : '',
  };
}

/** Nothing for a code that has expired or whose rebate rate is not told. */
export function hsCodeDetail(answer: unknown): HsCodeDetail | null {
  if (!isRow(answer)) return null;
  const code = rowText(answer, 'HSCode');
  const rebateRate = parsePercent(rowText(answer, 'ExportTaxRebateRate'));
  if (!isHsCode(code) || Number(answer.Status) === EXPIRED || rebateRate === null) return null;
  const regulatory = rowText(answer, 'Regulatory');
  const units = rowText(answer, 'Units');
  return {
    code,
    name: rowText(answer, 'Name'),
    rebateRate,
    vatRate: parsePercent(rowText(answer, 'VAT')) ?? 13,
    mfnRate: parsePercent(rowText(answer, 'MFNTaxRate')) ?? 0,
    ...(regulatory && { regulatory }),
    ...(units && { units }),
  };
}
