import { Undo2 } from 'lucide-react';
import { Button } from '../../ui/button.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine } from '../../ui/notes.tsx';

interface RevokeDialogProps {
  pending: boolean;
  error: string | undefined;
  onConfirm: () => void;
  onClose: () => void;
}

export function RevokeDialog({ pending, error, onConfirm, onClose }: RevokeDialogProps) {
  return (
    <Modal
      title="撤回消息"
      width="small"
      locked={pending}
      onClose={onClose}
      actions={
        <>
          <Button disabled={pending} onClick={onClose}>
            取消
          </Button>
          <Button kind="danger" busy={pending} onClick={onConfirm}>
            <Undo2 />
            确认撤回
          </Button>
        </>
      }
    >
      <p>确认撤回这条消息？</p>
      <p className="soft">撤回后，双方聊天中都会显示撤回提示。</p>
      {error && <AlertLine>{error}</AlertLine>}
    </Modal>
  );
}
