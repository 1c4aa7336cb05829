import { useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import type { StagedProducts } from '../../../shared/products/product-import.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshProducts } from '../../api/refresh.ts';
import { Modal } from '../../ui/modal.tsx';
import { ColumnMapping } from './column-mapping.tsx';
import { intakeMutationKey, useIsIntakeBusy } from './intake-requests.ts';
import { ProductDrafts } from './product-drafts.tsx';
import { ProductFileSource, ProductWebSource } from './product-sources.tsx';

const MOST_BYTES = 10 * 1024 * 1024;
const titles = { file: '文档导入', website: '官网抓取', drafts: '待确认产品草稿' };

export type IntakeMode = keyof typeof titles;

interface ProductIntakeModalProps {
  mode: IntakeMode;
  onClose: () => void;
  onConfirmed: (productId: string) => void;
}

/** From a price list, a document or a web page to products, each of which the owner has looked at. */
export function ProductIntakeModal({ mode, onClose, onConfirmed }: ProductIntakeModalProps) {
  const [staged, setStaged] = useState<StagedProducts>();
  const edited = useRef(new Set<string>());
  const isBusy = useIsIntakeBusy();
  const receive = useMutation({
    mutationKey: intakeMutationKey,
    async mutationFn(source: File | string) {
      if (typeof source === 'string') return apiClient.fetchProductWebsite(source);
      // The server would name the limit of attachments, which is another one.
      if (source.size > MOST_BYTES) throw new Error('产品资料不能超过 10MB，请拆分后再导入');
      return apiClient.uploadProductIntake(source);
    },
    onSuccess: show,
  });

  async function show(result: StagedProducts) {
    await refreshProducts();
    setStaged(result);
  }

  function close() {
    const question = '产品草稿有未保存修改。确定放弃修改并关闭吗？';
    if (edited.current.size === 0 || confirm(question)) onClose();
  }

  const intake = staged?.intake;
  const source = { busy: receive.isPending, error: receive.error, onReceive: receive.mutate };
  return (
    <Modal title={titles[mode]} width="document" locked={isBusy} onClose={close}>
      {mode === 'drafts' || intake?.status === 'review' ? (
        <ProductDrafts intake={intake} edited={edited.current} onConfirmed={onConfirmed} />
      ) : intake ? (
        <ColumnMapping intake={intake} onStaged={show} />
      ) : mode === 'file' ? (
        <ProductFileSource {...source} />
      ) : (
        <ProductWebSource {...source} />
      )}
    </Modal>
  );
}
