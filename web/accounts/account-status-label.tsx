import type { Account, AccountStatus } from '../../shared/types.ts';

/** Longer than the badge's words: here someone looks for what is wrong. */
const labels: Record<AccountStatus, string> = {
  unconfigured: '未配置',
  waiting_qr: '等待关联',
  connecting: '正在建立连接',
  connected: '已连接',
  reconnecting: '网络中断，正在重连',
  logged_out: '账号已断开',
  credential_invalid: '登录已失效',
  degraded: '账号连接异常',
};

/** `now` in milliseconds, for the time until the next attempt. */
export function AccountStatusLabel({ account, now }: { account: Account; now: number }) {
  const { retryAttempt, retryAt } = account.connectionInfo ?? {};
  if (account.status !== 'reconnecting' || !retryAttempt) return labels[account.status];
  const seconds = Math.ceil((Date.parse(retryAt ?? '') - now) / 1000);
  const wait = seconds > 0 ? `，${seconds} 秒后` : '';
  return `${labels.reconnecting}（第 ${retryAttempt} 次${wait}）`;
}
