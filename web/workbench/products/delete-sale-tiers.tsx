import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { apiClient } from '../../api/api-client.ts';
import { refreshProducts } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import { useProductFields } from './use-product-form.ts';

/** The way back to cost tiers, which can be changed by hand. */
export function DeleteSaleTiers({ productId }: { productId: string }) {
  const { adopt } = useProductFields();
  const [isAsking, setIsAsking] = useState(false);
  const remove = useMutation({
    mutationFn: () => apiClient.deleteQuantityPricing(productId),
    onSuccess: adopt,
    onSettled() {
      setIsAsking(false);
      return refreshProducts();
    },
  });
  return (
    <div className="row">
      <Button size="small" busy={remove.isPending} onClick={() => setIsAsking(true)}>
        删除销售阶梯
      </Button>
      {remove.error && <AlertLine>{remove.error.message}</AlertLine>}
      {isAsking && (
        <ConfirmDialog
          title="删除销售阶梯"
          message="确认删除这款产品的销售阶梯？"
          consequences={['历史成本阶梯恢复为可修改。', '已生成的单据不变。']}
          confirmLabel="删除销售阶梯"
          pending={remove.isPending}
          onClose={() => setIsAsking(false)}
          onConfirm={() => remove.mutate()}
        />
      )}
    </div>
  );
}
