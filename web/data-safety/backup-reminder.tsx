import { HardDrive, X } from 'lucide-react';
import { useState } from 'react';
import { automaticBackup } from '../../shared/data-safety/data-bridge.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button, IconButton } from '../ui/button.tsx';
import { Notice } from '../ui/notice.tsx';
import { useDataSafetyStatus } from './use-data-safety-status.ts';

/** Asks for a backup when the last one is too old, until the user closes it. */
export function BackupReminder() {
  const { data: status } = useDataSafetyStatus();
  const { openSettings } = useShell();
  const [isClosed, setIsClosed] = useState(false);
  // The user may have made the last one, and the start none.
  const last = status?.records.find(({ origin }) => origin === 'own');
  const isMadeUpFor = status?.overdueAtStartup && last?.source === automaticBackup;
  if (isClosed || !(status?.overdue || isMadeUpFor)) return null;
  return (
    <Notice
      tone="attention"
      icon={<HardDrive />}
      actions={
        <>
          <Button size="small" onClick={() => openSettings('diagnostics', 'backup')}>
            前往备份
          </Button>
          <IconButton label="关闭备份提醒" title="关闭" size="small" onClick={() => setIsClosed(true)}>
            <X />
          </IconButton>
        </>
      }
    >
      <p role="status">
        {status.overdue
          ? '超过 7 天没有成功备份，请尽快备份客户资料。'
          : '启动时发现备份超过 7 天，已补做自动备份，请检查备份目录。'}
      </p>
    </Notice>
  );
}
