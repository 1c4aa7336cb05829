import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { ListedDocument } from '../../../shared/documents/document-types.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshDocuments } from '../../api/refresh.ts';
import { Button } from '../../ui/button.tsx';
import { ConfirmDialog } from '../../ui/confirm-dialog.tsx';
import { AlertLine } from '../../ui/notes.tsx';

interface DocumentDeleteRestoreProps {
  document: Pick<ListedDocument, 'id' | 'number' | 'status' | 'deletedAt'>;
  kind?: 'plain';
  size?: 'small';
  disabled?: boolean;
  onDeleted?: () => void;
}

/** Takes a document out of the lists, and back into them. */
export function DocumentDeleteRestore({
  document,
  disabled,
  onDeleted,
  ...look
}: DocumentDeleteRestoreProps) {
  const { id, number, status, deletedAt } = document;
  const [isAsked, setIsAsked] = useState(false);
  const change = useMutation({
    mutationFn: () => (deletedAt ? apiClient.restoreDocument(id) : apiClient.deleteDocument(id)),
    async onSuccess() {
      // The window gives way to a list that no longer has it: nobody's next click lands on a row that moves.
      await refreshDocuments();
      if (!deletedAt) onDeleted?.();
    },
    onSettled: () => setIsAsked(false),
  });
  return (
    <>
      <Button
        {...look}
        busy={change.isPending}
        disabled={disabled || status === 'sending'}
        title={status === 'sending' ? '单据正在发送，请稍后再操作' : undefined}
        onClick={() => (deletedAt ? change.mutate() : setIsAsked(true))}
      >
        {deletedAt ? '恢复单据' : '删除单据'}
      </Button>
      {change.error && <AlertLine>{change.error.message}</AlertLine>}
      {isAsked && (
        <ConfirmDialog
          title="删除单据"
          message={`删除 ${number}？`}
          consequences={['单据移入“已删除”，可随时恢复，历史版本保留。', '已发送给客户的聊天消息不会撤回。']}
          confirmLabel="确认删除单据"
          pending={change.isPending}
          onClose={() => setIsAsked(false)}
          onConfirm={() => change.mutate()}
        />
      )}
    </>
  );
}
