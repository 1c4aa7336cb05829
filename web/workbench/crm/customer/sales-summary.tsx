import { useInfiniteQuery } from '@tanstack/react-query';
import { type CustomerScope, queries } from '../../../api/query-table.ts';
import { TextButton } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { moneyText } from './customer-context.ts';

/** What the customer has bought, by currency. */
export function SalesSummary({ scopeKey, customerId }: CustomerScope) {
  const { data, isError, refetch } = useInfiniteQuery({
    ...queries.customerSales({ scopeKey, customerId }),
    retry: false,
  });
  const sums = data?.pages[0]?.summary;
  if (!sums) {
    if (!isError) return '正在读取…';
    return (
      <>
        成交汇总加载失败 <TextButton onClick={() => refetch()}>重试</TextButton>
      </>
    );
  }
  if (sums.length === 0) return '未记录';
  return sums.map(({ currency, amount, count }) => {
    const money = amount === null ? `${currency ?? '币种未知'} 金额待确认` : moneyText(currency, amount);
    return (
      <p key={currency}>
        <LatinText text={`${money} · ${count} 笔`} />
      </p>
    );
  });
}
