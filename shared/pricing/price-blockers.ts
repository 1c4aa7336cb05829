/** What still keeps the user from confirming a price, with the label of the field that mends it. */
export interface PriceBlocker {
  key: string;
  message: string;
  field?: string;
}

const costFields: Record<string, string> = {
  customs: '报关 / 单',
  exportCustoms: '报关 / 单',
  port: '港杂 / 单',
  portCharges: '港杂 / 单',
  inland: '内陆运费 / 单',
  inlandFreight: '内陆运费 / 单',
  freightCost: '手填海运费',
  ocean: '海运',
  insurance: '保险费率 %',
  destinationCharges: '目的港费用',
  lastMile: '末端派送费用',
  duty: '进口关税率',
};

export function priceBlockers(input: {
  loading: boolean;
  error?: string | undefined;
  hasQuote: boolean;
  routeIssue?: string | undefined;
  missingCosts: readonly { key: string; label: string }[];
  exchangePending: boolean;
  /** As it stands in the field. */
  price: string;
}): PriceBlocker[] {
  const { loading, error, hasQuote, routeIssue, missingCosts, exchangePending, price } = input;
  const blockers: PriceBlocker[] = [];
  if (loading) blockers.push({ key: 'loading', message: '正在重新核算，请稍候' });
  else if (error) blockers.push({ key: 'calculation', message: `核算失败：${error}` });
  else if (!hasQuote) blockers.push({ key: 'calculation', message: '尚未取得核算结果，请重试' });
  if (routeIssue) blockers.push({ key: 'route', message: routeIssue, field: '发货地' });
  for (const { key, label } of missingCosts) {
    const message = `请填写或配置${label}（确认免收时填写 0）`;
    const field = costFields[key];
    blockers.push({ key, message, ...(field && { field }) });
  }
  if (exchangePending) {
    blockers.push({ key: 'exchange', message: '汇率正在更新，请稍候', field: '手动汇率' });
  }
  if (!price.trim() || !Number.isFinite(Number(price)) || Number(price) < 0) {
    blockers.push({ key: 'price', message: '请填写有效的本次报价单价', field: '本次报价单价' });
  }
  return blockers;
}
