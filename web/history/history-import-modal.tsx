// No page shows it so far: ours show the panel itself.

import type { Account } from '../../shared/types.ts';
import { Button } from '../ui/button.tsx';
import { Modal } from '../ui/modal.tsx';
import { ChatExportImportPanel } from './chat-export-import-panel.tsx';

interface HistoryImportModalProps {
  accounts: readonly Account[];
  defaultAccountId?: string;
  onClose: () => void;
}

export function HistoryImportModal({ accounts, defaultAccountId, onClose }: HistoryImportModalProps) {
  return (
    <Modal
      title="从手机导入聊天记录"
      width="large"
      onClose={onClose}
      actions={<Button onClick={onClose}>关闭</Button>}
    >
      <ChatExportImportPanel accounts={accounts} defaultAccountId={defaultAccountId} onOpenChat={onClose} />
    </Modal>
  );
}
