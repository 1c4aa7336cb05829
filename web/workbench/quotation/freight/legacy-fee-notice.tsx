import { useMutation, useQuery } from '@tanstack/react-query';
import { apiClient } from '../../../api/api-client.ts';
import { queryClient } from '../../../api/query-client.ts';
import { queryKeys } from '../../../api/query-keys.ts';
import { queries } from '../../../api/query-table.ts';
import { AppLink } from '../../../shell/app-link.tsx';
import { Button } from '../../../ui/button.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, Remark } from '../../../ui/notes.tsx';
import { feeTexts } from './shipment-fee-settings.tsx';

/** Fees used to stand on each product: tells once where those of this one went. */
export function LegacyFeeNotice({ productId }: { productId: string }) {
  const { data: template } = useQuery(queries.feeTemplates);
  const closing = useMutation({
    mutationFn: () => apiClient.acknowledgeFeeMigration(productId),
    onSuccess: (next) => queryClient.setQueryData(queryKeys.feeTemplates, next),
  });
  const former = template?.legacy.find((product) => product.productId === productId);
  if (!former || template?.acknowledged.includes(productId)) return null;
  return (
    <Remark>
      <p className="strong">已迁移到模板</p>
      <p>原费用已保留；报价改用统一模板，不再逐产品填写。</p>
      <Fold form="line" title="查看原值（只读）">
        {feeTexts(former.fees).map((fee) => (
          <p key={fee} className="note">
            {fee}
          </p>
        ))}
      </Fold>
      <div className="row wrap">
        <AppLink href="?view=profile#fees">查看费用模板</AppLink>
        <Button size="small" busy={closing.isPending} onClick={() => closing.mutate()}>
          知道了
        </Button>
      </div>
      {closing.error && <AlertLine>{closing.error.message}</AlertLine>}
    </Remark>
  );
}
