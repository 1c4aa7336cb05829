/*
 * Asks for the user's last word before a backup or package is used, and hands back the chosen
 * mode. The request settles the title and whether merging is offered. No operation is started
 * here: both ways out are callbacks, and the caller acts on them.
 */
import { useState } from 'react';
import type { RestoreMode } from '../../shared/data-safety/data-bridge.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { Button } from '../ui/button.tsx';
import { Check } from '../ui/check.tsx';
import { FieldGroup } from '../ui/field.tsx';
import { Modal } from '../ui/modal.tsx';

/** A backup that the program has checked and that waits for the user's word. */
export interface RestoreRequest {
  createdAt: string;
  /** A package from elsewhere may also be merged into the data that is there. */
  mayMerge: boolean;
  /**
   * Changes the title only; whether there is a choice depends on `mayMerge`.
   */
  isImport: boolean;
}

interface RestoreDialogProps {
  request: RestoreRequest;
  onClose: () => void;
  /**
   * Confirming doesn't call `onClose` too, so whoever handles this also has to take the dialog
   * away.
   */
  onConfirm: (mode: RestoreMode) => void;
}

export function RestoreDialog({ request, onClose, onConfirm }: RestoreDialogProps) {
  // Without the choice on screen this stays at overwriting. It starts there again whenever the
  // dialog is mounted anew.
  const [mode, setMode] = useState<RestoreMode>('overwrite');
  const isMerge = mode === 'merge';
  return (
    <Modal
      title={request.isImport ? '确认导入数据' : '确认恢复备份'}
      width="small"
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button kind={isMerge ? 'primary' : 'danger'} onClick={() => onConfirm(mode)}>
            确认{isMerge ? '合并' : '覆盖并恢复'}
          </Button>
        </>
      }
    >
      <div className="stack">
        <p>
          将用 {formatLocalDateTime(request.createdAt)} 的备份
          {isMerge ? '合并不存在的会话' : '覆盖当前数据'}。
        </p>
        {request.mayMerge && (
          <FieldGroup label="本机已有数据，请选择处理方式">
            <Check type="radio" name="restore-mode" checked={!isMerge} onChange={() => setMode('overwrite')}>
              覆盖：用导出包替换当前数据
            </Check>
            <Check type="radio" name="restore-mode" checked={isMerge} onChange={() => setMode('merge')}>
              合并：只导入不存在的会话
            </Check>
          </FieldGroup>
        )}
        <p className="note">开始前自动另存一份 pre-restore 备份。请保持磁盘连接，完成后需要重启应用。</p>
      </div>
    </Modal>
  );
}
