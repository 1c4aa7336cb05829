import { useQuery } from '@tanstack/react-query';
import { queries } from '../../api/query-table.ts';
import { usePolling } from '../../api/use-polling.ts';
import { Card, CardBody, Facts } from '../../ui/card.tsx';
import { LoadError } from '../../ui/placeholders.tsx';

/** Whether the drafts are worth their cost. */
export function DraftAdoptionStats() {
  const { data, error, isFetching, refetch } = useQuery({
    ...queries.aiDraftStats,
    refetchInterval: usePolling(15_000),
  });
  const count = (value: number | undefined, unit: string) => (value === undefined ? '—' : `${value} ${unit}`);
  return (
    <Card title="AI 草稿采纳" note="近 7 天 · 填入输入框且实际发送才计为采纳，每次生成最多计一次。">
      <CardBody>
        {error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
        <Facts
          facts={[
            ['生成', count(data?.generated, '次')],
            ['采纳', count(data?.adopted, '次')],
            ['采纳率', count(data?.adoptionRate, '%')],
            ['平均耗时', count(data?.averageSeconds, '秒')],
          ]}
        />
      </CardBody>
    </Card>
  );
}
