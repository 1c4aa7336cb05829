import type { ReactNode } from 'react';
import type { AccountStatus } from '../../shared/types.ts';
import { Badge, type Tone } from '../ui/badge.tsx';

export const accountStatuses: Record<AccountStatus, { label: string; tone?: Tone }> = {
  unconfigured: { label: '未配置' },
  waiting_qr: { label: '等待扫码', tone: 'waiting' },
  connecting: { label: '连接中', tone: 'waiting' },
  connected: { label: '在线', tone: 'good' },
  reconnecting: { label: '重连中', tone: 'waiting' },
  logged_out: { label: '已退出' },
  credential_invalid: { label: '凭据失效', tone: 'bad' },
  degraded: { label: '异常', tone: 'attention' },
};

interface AccountStatusBadgeProps {
  status: AccountStatus;
  /** Stands in place of the word, which is then the tooltip only. */
  children?: ReactNode;
}

export function AccountStatusBadge({ status, children }: AccountStatusBadgeProps) {
  const { label, tone } = accountStatuses[status];
  return (
    <Badge form="plain" tone={tone} data-status={status} title={label}>
      {children ?? label}
    </Badge>
  );
}
