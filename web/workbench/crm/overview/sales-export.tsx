/*
 * Fetches the noted deals of the chosen account and period as CSV text when the button is pressed,
 * and hands it to the browser as a download. It is a mutation, so nothing is read beforehand or
 * polled.
 */
import { useMutation } from '@tanstack/react-query';
import { apiClient } from '../../../api/api-client.ts';
import { downloadCsv } from '../../../format/download.ts';
import { Button } from '../../../ui/button.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine } from '../../../ui/notes.tsx';

/** The deals that were noted in the period, as a file. */
export function SalesExport({
  filter,
}: {
  filter: Parameters<typeof apiClient.overviewSalesExport>[0] | undefined;
}) {
  const save = useMutation({
    async mutationFn() {
      // Without a valid period there is nothing to ask for. The button is disabled then as well.
      if (!filter) return;
      const { csv } = await apiClient.overviewSalesExport(filter);
      downloadCsv(csv, '人工成交（非实收）.csv');
    },
  });
  return (
    <Fold form="card" title="人工成交 · 外部汇总" summary="成交由人工确认，不等于实收">
      <p className="soft">
        按所选账号和发生期间导出最新有效的人工成交记录。币种分列，金额空白表示未知；人工成交不等于实收，报价及
        PI 不计入。
      </p>
      <div>
        <Button busy={save.isPending} disabled={!filter} onClick={() => save.mutate()}>
          {save.isPending ? '正在导出…' : '导出人工成交 CSV'}
        </Button>
      </div>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </Fold>
  );
}
