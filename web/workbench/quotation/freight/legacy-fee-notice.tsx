import { useMutation, useQuery } from '@tanstack/react-query';
import { ownShipmentFees } from '../../../../shared/pricing/shipment-fees.ts';
import type { Product } from '../../../../shared/products/product.ts';
import { apiClient } from '../../../api/api-client.ts';
import { queryClient } from '../../../api/query-client.ts';
import { queryKeys } from '../../../api/query-keys.ts';
import { queries } from '../../../api/query-table.ts';
import { AppLink } from '../../../shell/app-link.tsx';
import { Button } from '../../../ui/button.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine, Remark } from '../../../ui/notes.tsx';
import { feeTexts } from './shipment-fee-settings.tsx';

/** Fees used to stand on each product, and price lists still bring them: tells once that those of this one don't count. */
export function LegacyFeeNotice({ product }: { product: Product }) {
  const { id: productId } = product;
  const { data: template } = useQuery(queries.feeTemplates);
  const closing = useMutation({
    mutationFn: () => apiClient.acknowledgeFeeMigration(productId),
    onSuccess: (next) => queryClient.setQueryData(queryKeys.feeTemplates, next),
  });
  const fees = feeTexts(ownShipmentFees(product));
  if (!template || fees.length === 0 || template.acknowledged.includes(productId)) return null;
  const isMigrated = template.legacy.some((former) => former.productId === productId);
  return (
    <Remark>
      <p className="strong">{isMigrated ? '已迁移到模板' : '产品上的按票费用不计入报价'}</p>
      <p>原费用已保留；报价改用统一模板，不再逐产品填写。</p>
      <Fold form="line" title="查看原值（只读）">
        {fees.map((fee) => (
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
