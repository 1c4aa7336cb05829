import { useInfiniteQuery } from '@tanstack/react-query';
import { type CustomerScope, queries } from '../../../api/query-table.ts';
import { sumText } from '../../../format/money.ts';
import { TextButton } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';

/** What the customer has bought, by currency. */
export function SalesSummary({ scopeKey, customerId }: CustomerScope) {
  const { data, isError, refetch } = useInfiniteQuery({
    ...queries.customerSales({ scopeKey, customerId }),
    retry: false,
  });
  const sums = data?.pages[0]?.summary;
  if (!sums) {
    if (!isError) return <p>正在读取…</p>;
    return (
      <p>
        成交汇总加载失败 <TextButton onClick={() => refetch()}>重试</TextButton>
      </p>
    );
  }
  const [first, ...others] = sums;
  if (!first) return <p>未记录</p>;
  return (
    <>
      <p className="title">
        <LatinText text={sumText(first)} />
      </p>
      <p className="note">{first.count} 笔</p>
      {others.map((sum) => (
        <p key={sum.currency} className="note">
          <LatinText text={`${sumText(sum)} · ${sum.count} 笔`} />
        </p>
      ))}
    </>
  );
}
