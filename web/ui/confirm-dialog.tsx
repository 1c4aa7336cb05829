import { Trash, TriangleAlert, Undo2 } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from './button.tsx';
import styles from './confirm-dialog.module.css';
import { Modal } from './modal.tsx';
import { AlertLine } from './notes.tsx';

interface ConfirmDialogProps {
  title: string;
  message: ReactNode;
  consequences?: string[];
  confirmLabel?: string;
  intent?: keyof typeof intents;
  pending?: boolean;
  /** Why the last attempt failed. */
  error?: string | undefined;
  onClose: () => void;
  onConfirm: () => void;
}

/** The question before something that cannot be taken back. */
export function ConfirmDialog({
  title,
  message,
  consequences = [],
  confirmLabel = '确认删除',
  intent = 'delete',
  pending = false,
  error,
  onClose,
  onConfirm,
}: ConfirmDialogProps) {
  const { Icon, running } = intents[intent];
  return (
    <Modal
      title={title}
      width="small"
      locked={pending}
      onClose={onClose}
      actions={
        <>
          <Button disabled={pending} onClick={onClose}>
            取消
          </Button>
          <Button kind="danger" busy={pending} onClick={onConfirm}>
            {pending ? (
              running
            ) : (
              <>
                <Icon />
                {confirmLabel}
              </>
            )}
          </Button>
        </>
      }
    >
      <div className={styles.question}>
        <TriangleAlert size={20} />
        <div className="stack">
          <p>{message}</p>
          {consequences.length > 0 && (
            <div className="stack" data-gap="tight">
              <h3 className="note">确认后将发生</h3>
              <ul className={styles.consequences}>
                {consequences.map((consequence) => (
                  <li key={consequence}>{consequence}</li>
                ))}
              </ul>
            </div>
          )}
          {error && <AlertLine>{error}</AlertLine>}
        </div>
      </div>
    </Modal>
  );
}

const intents = {
  delete: { Icon: Trash, running: '正在删除' },
  save: { Icon: TriangleAlert, running: '正在保存' },
  revoke: { Icon: Undo2, running: '正在撤回' },
};
