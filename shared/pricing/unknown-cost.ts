const REASON = '待询价；当前为内部估算，生成客户单据前请填写实际费用，明确免费可填 0';

export const unknownCostWarning = (label: string): string => `${label}${REASON}`;
export const noInlandFreight = '内陆运费未配置或未获取，当前报价不含内陆运费';
export const noTierFreight = '当前阶梯不含运费';

/** Saved prices keep only their warnings: these say that the price lacks a cost, and is for no customer. */
export const tellsUnknownCost = (warning: string): boolean =>
  warning.endsWith(REASON) || [noInlandFreight, noTierFreight].includes(warning);
