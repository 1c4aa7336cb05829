import type { SubmitEvent } from 'react';
import type { DataSafetyStatus } from '../../shared/data-safety/data-bridge.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { Button } from '../ui/button.tsx';
import { Field, Fields, Input } from '../ui/field.tsx';
import { StatusLine } from '../ui/notes.tsx';

/** As it stands in the fields. */
export interface BackupPolicy {
  directory: string;
  retention: string;
}

interface BackupPolicyFormProps {
  status: DataSafetyStatus | undefined;
  policy: BackupPolicy;
  onChange: (change: Partial<BackupPolicy>) => void;
  isUnsaved: boolean;
  isBusy: boolean;
  isLocked: boolean;
  onChoose: () => void;
  onSave: () => void;
  onOpen: () => void;
}

/** Where backups go and how many are kept. */
export function BackupPolicyForm({ status, policy, onChange, isUnsaved, ...form }: BackupPolicyFormProps) {
  const { isBusy, isLocked, onChoose, onSave, onOpen } = form;
  const lastSuccess = status?.lastSuccessfulAt;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    onSave();
  }

  return (
    <form className="stack" onSubmit={submit}>
      <Fields>
        <Field label="备份目录" span="two">
          <Input
            spellCheck={false}
            disabled={isLocked}
            value={policy.directory}
            onChange={(event) => onChange({ directory: event.target.value })}
          />
        </Field>
        <Field label="保留最近几份">
          <Input
            type="number"
            min={1}
            max={100}
            title="请填写 1 到 100"
            disabled={isLocked}
            value={policy.retention}
            onChange={(event) => onChange({ retention: event.target.value })}
          />
        </Field>
      </Fields>
      <div className="row wrap">
        <Button disabled={isLocked} onClick={onChoose}>
          选择目录
        </Button>
        <Button type="submit" disabled={isLocked || !status}>
          保存策略
        </Button>
        <Button kind="plain" disabled={isBusy || isUnsaved || !status} onClick={onOpen}>
          打开目录
        </Button>
      </div>
      {isUnsaved && (
        <StatusLine tone="attention">
          备份策略有未保存修改，请先保存策略，再备份或打开目录。当前已保存目录：{status?.directory}
        </StatusLine>
      )}
      <div className="note">
        <p>
          自动备份仅在启动服务时按 24
          小时检查，不代表每天自动备份。长期托盘运行请定期点击“立即备份”。上次成功：
          {lastSuccess ? formatLocalDateTime(lastSuccess) : '尚无成功备份'}；下次检查：下次启动服务时。
        </p>
        <p>本次实际备份目标（已保存）：{status?.directory ?? '正在读取'}</p>
        <p>可选择 U 盘或网盘同步文件夹。目录须已存在；恢复前保护备份不计入自动清理的份数。</p>
      </div>
    </form>
  );
}
