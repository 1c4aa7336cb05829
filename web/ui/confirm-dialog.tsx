import { Trash, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from './button.tsx';
import styles from './confirm-dialog.module.css';
import { Modal } from './modal.tsx';

interface ConfirmDialogProps {
  title: string;
  message: ReactNode;
  consequences?: string[];
  confirmLabel?: string;
  intent?: 'delete' | 'save';
  pending?: boolean;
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
  onClose,
  onConfirm,
}: ConfirmDialogProps) {
  const Icon = intent === 'delete' ? Trash : TriangleAlert;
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
              runningLabels[intent]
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
        </div>
      </div>
    </Modal>
  );
}

const runningLabels = { delete: '正在删除', save: '正在保存' };
