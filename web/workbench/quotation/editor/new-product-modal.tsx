import { useQuery } from '@tanstack/react-query';
import { useCallback, useRef } from 'react';
import { queries } from '../../../api/query-table.ts';
import { Modal } from '../../../ui/modal.tsx';
import { type EditState, ProductEditor } from '../../products/product-editor.tsx';

interface NewProductModalProps {
  onClose: () => void;
  onSaved: (productId: string) => void;
}

/** Adds a product to the library without leaving the quotation that needs it. */
export function NewProductModal({ onClose, onSaved }: NewProductModalProps) {
  const { data: settings } = useQuery(queries.workbenchSettings);
  const editing = useRef<EditState>({ dirty: false, busy: false });

  function close() {
    const { dirty, busy } = editing.current;
    const question = '新产品尚未保存，确定放弃本次产品修改？报价条件将保留。';
    if (!busy && (!dirty || confirm(question))) onClose();
  }

  return (
    <Modal title="为本次报价新增产品" width="document" filled onClose={close}>
      <ProductEditor
        product={undefined}
        profitMode={settings?.pricing.profitMode}
        initialFocusField="model"
        onEditStateChange={useCallback((state: EditState) => {
          editing.current = state;
        }, [])}
        onSaved={({ id }) => {
          onSaved(id);
          onClose();
        }}
        onDeleted={onClose}
      />
    </Modal>
  );
}
