// Kept for callers outside: the program asks the tariff service.

import { parseHsciqRows } from './hs-rows.ts';
import { type ResolvedValue, resolveValue } from './provenance.ts';

/** For estimates without the tariff service. The rates bind nobody: whatever comes from here carries a warning. */
export const BUILTIN_HS_TABLE = [
  {
    code: '9617002000',
    name: '不锈钢真空保温容器',
    rebateRate: 13,
    keywords: ['保温杯', '保温瓶', '真空杯', 'thermos', 'vacuum flask'],
  },
  {
    code: '3924100000',
    name: '塑料制餐具及厨房用具',
    rebateRate: 13,
    keywords: ['塑料杯', '塑料餐具', 'plastic cup', 'plastic tableware'],
  },
  {
    code: '6911100000',
    name: '瓷制餐具',
    rebateRate: 13,
    keywords: ['陶瓷', '瓷碗', 'ceramic', 'porcelain'],
  },
  { code: '7615100000', name: '铝制餐具', rebateRate: 13, keywords: ['铝制', '铝锅', 'aluminium'] },
  { code: '6109100000', name: '棉制针织T恤', rebateRate: 13, keywords: ['T恤', 't恤', 'tshirt', 't-shirt'] },
  { code: '6205200000', name: '棉制男式衬衫', rebateRate: 13, keywords: ['衬衫', 'shirt'] },
  { code: '9405420000', name: 'LED灯具', rebateRate: 13, keywords: ['LED', 'led灯', '灯具', 'lamp'] },
  { code: '8507600000', name: '锂离子蓄电池', rebateRate: 13, keywords: ['锂电池', 'battery', 'lithium'] },
  { code: '9503000000', name: '玩具', rebateRate: 13, keywords: ['玩具', 'toy'] },
  { code: '4819100000', name: '瓦楞纸箱', rebateRate: 13, keywords: ['纸箱', 'carton', 'corrugated'] },
  { code: '7210490000', name: '镀锌钢板', rebateRate: 9, keywords: ['钢板', 'steel sheet', '镀锌'] },
  { code: '7208390000', name: '热轧钢卷', rebateRate: 0, keywords: ['钢卷', 'hot rolled coil'] },
];

/** The row with the most of its words in the keyword. */
export function lookupBuiltinHs(keyword: string) {
  const wanted = keyword.toLowerCase();
  const ranked = BUILTIN_HS_TABLE.map(({ keywords, ...row }) => ({
    row,
    score: keywords.filter((word) => wanted.includes(word.toLowerCase())).length,
  })).toSorted((a, b) => b.score - a.score);
  return ranked[0]?.score ? ranked[0].row : null;
}

/** The rebate rate of a product, in percent. */
export function resolveHsMatch(input: {
  override?: number | null;
  /** As the tariff service answered. */
  apiRows?: unknown;
  keyword: string;
}): ResolvedValue {
  const { override, apiRows, keyword } = input;
  const matches = parseHsciqRows(apiRows, keyword);
  const [first] = matches;
  const builtin = lookupBuiltinHs(keyword);
  return resolveValue(
    override,
    first && {
      value: first.rebateRate,
      source: 'api',
      note: `海关接口返回 ${matches.length} 条匹配，采用 ${first.code}`,
    },
    builtin && {
      value: builtin.rebateRate,
      source: 'builtin',
      note: '离线样例表',
      warning: '内置税率仅供参考，正式报价前请以海关核定为准',
    },
  );
}
