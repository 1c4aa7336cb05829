import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { refreshQuotationDrafts } from '../../../api/refresh.ts';
import { Button } from '../../../ui/button.tsx';
import { ConfirmDialog } from '../../../ui/confirm-dialog.tsx';
import { AlertLine } from '../../../ui/notes.tsx';

interface DeleteQuotationDraftDialogProps {
  title: string;
  size?: 'small';
  remove: () => Promise<unknown>;
  onDeleted?: () => void;
}

/** The button, and the question behind it. */
export function DeleteQuotationDraftDialog({
  title,
  size,
  onDeleted,
  ...draft
}: DeleteQuotationDraftDialogProps) {
  const [isAsking, setIsAsking] = useState(false);
  const remove = useMutation({
    mutationFn: draft.remove,
    onSuccess: () => onDeleted?.(),
    // The question gives way to a list whose rows no longer move.
    async onSettled() {
      await refreshQuotationDrafts();
      setIsAsking(false);
    },
  });
  return (
    <>
      <Button kind="plain" size={size} disabled={remove.isPending} onClick={() => setIsAsking(true)}>
        删除草稿
      </Button>
      {remove.error && <AlertLine>{remove.error.message}</AlertLine>}
      {isAsking && (
        <ConfirmDialog
          title="删除报价草稿"
          message={`删除「${title}」？`}
          consequences={['仅删除这份内部报价草稿，产品和已生成的单据保留。']}
          confirmLabel="确认删除草稿"
          pending={remove.isPending}
          onClose={() => setIsAsking(false)}
          onConfirm={() => remove.mutate()}
        />
      )}
    </>
  );
}
