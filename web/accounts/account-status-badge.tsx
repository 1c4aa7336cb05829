import type { Account, AccountStatus } from '../../shared/types.ts';
import { AppLink } from '../shell/app-link.tsx';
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

export function AccountStatusBadge({ status }: { status: AccountStatus }) {
  const { label, tone } = accountStatuses[status];
  return (
    <Badge form="plain" tone={tone} data-status={status} title={label}>
      {label}
    </Badge>
  );
}

/** The account's name with its state, and the way to bring it online. An account that is online needs no word. */
export function NamedAccountStatus({ account: { name, status } }: { account: Account }) {
  const { label, tone } = accountStatuses[status];
  const isOnline = status === 'connected';
  return (
    <span className="row">
      <Badge form="plain" tone={tone} data-status={status} title={label}>
        {isOnline ? name : `${name} · ${label}`}
      </Badge>
      {!isOnline && <AppLink href="?view=accounts">账号与登录</AppLink>}
    </span>
  );
}
