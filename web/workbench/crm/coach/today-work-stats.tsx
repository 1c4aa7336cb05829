import { useShell } from '../../../shell/shell-context.ts';
import { useTodayWork } from './today-work-context.ts';

/** How much the owner has in hand. The overview of customers says it better. */
export function TodayWorkStats() {
  const { route } = useShell();
  const { board } = useTodayWork();
  if (!board || (route.page === 'customers' && route.customerTab === 'overview')) return null;
  const { customers, monthlyQuotes } = board.stats;
  return <p className="note clip">{`在跟 ${customers} 个客户 · 本月 ${monthlyQuotes} 单报价`}</p>;
}
