import { useMutation } from '@tanstack/react-query';
import { Fragment } from 'react';
import type { Account } from '../../../shared/types.ts';
import { accountProblem } from '../../accounts/account-problem.ts';
import { AccountStatusBadge } from '../../accounts/account-status-badge.tsx';
import { showAccount } from '../../accounts/cached-accounts.ts';
import { apiClient } from '../../api/api-client.ts';
import { useCapabilities } from '../../api/queries.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Avatar } from '../../ui/avatar.tsx';
import { Button } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { MenuButton, type MenuItem } from '../../ui/menu.tsx';
import styles from './accounts-page.module.css';

const channelNames = { whatsapp_web: 'WhatsApp Web', meta: 'Meta', demo: 'Demo' };

interface AccountsTableProps {
  accounts: Account[];
  onManage: (account: Account) => void;
  /** What was said of an earlier action may no longer be true. */
  onStart: () => void;
  onSuccess: (text: string) => void;
  onFailure: (text: string) => void;
}

export function AccountsTable({ accounts, onManage, onStart, onSuccess, onFailure }: AccountsTableProps) {
  const { selectedAccountId, selectAccount, openSettings } = useShell();
  const connect = useMutation({
    mutationFn: apiClient.connectAccount,
    onMutate: onStart,
    async onSuccess(account) {
      selectAccount(account.id);
      await showAccount(account);
      if (account.provider === 'meta' && account.status === 'connected') {
        onSuccess(`官方账号“${account.name}”配置验证通过并已连接。`);
      }
    },
    onError: (error) => onFailure(error.message),
  });
  const logout = useMutation({
    mutationFn: apiClient.logoutAccount,
    onMutate: onStart,
    onSuccess: showAccount,
    onError: (error) => onFailure(error.message),
  });

  function menuOf(account: Account): MenuItem[] {
    const { id, provider, status } = account;
    const isMeta = provider === 'meta';
    const configure = {
      label: '配置 Meta 官方 API',
      action() {
        selectAccount(id);
        openSettings('connection', 'channels');
      },
    };
    const leave = {
      label: isMeta ? '停用本地连接' : '退出登录',
      disabled: logout.isPending,
      action: () => logout.mutate(id),
    };
    return [
      ...(isMeta ? [configure] : []),
      ...(status === 'unconfigured' || status === 'logged_out' ? [] : [leave]),
      { label: '管理 / 删除账号', kind: 'danger', action: () => onManage(account) },
    ];
  }

  return (
    <Table wide>
      <thead>
        <tr>
          <th>账号</th>
          <th>通道</th>
          <th>用途与地区</th>
          <th>状态</th>
          <th>最近事件</th>
          <th>操作</th>
        </tr>
      </thead>
      <tbody>
        {accounts.map((account) => {
          const { id, name, phone, avatarUrl, region, leadTypes, lastEventAt } = account;
          const problem = accountProblem(account);
          const isSelected = id === selectedAccountId;
          return (
            <Fragment key={id}>
              <tr aria-selected={isSelected}>
                <td>
                  <button type="button" className={styles.account} onClick={() => selectAccount(id)}>
                    <Avatar name={name} person={phone || id} url={avatarUrl} />
                    <span className="grow">
                      <span className={styles.line} title={name}>
                        {name}
                      </span>
                      <span className="note no-wrap">
                        {phone ? <LatinText text={phone} /> : '等待登录后获取号码'}
                      </span>
                    </span>
                  </button>
                </td>
                <td className="no-wrap">{channelNames[account.provider]}</td>
                <td className={styles.purpose}>
                  <p>{account.purposeLabel || '未设置用途'}</p>
                  <p className="note">
                    {region || '不限地区'} · {leadTypes.join(' / ') || '未设置线索类型'}
                  </p>
                </td>
                <td>
                  <AccountStatusBadge status={account.status} />
                </td>
                <td>{lastEventAt ? formatLocalDateTime(lastEventAt) : '暂无'}</td>
                <td>
                  <div className="spread">
                    <NextStep account={account} isConnecting={connect.isPending} onConnect={connect.mutate} />
                    <MenuButton items={menuOf(account)}>
                      <Button size="small" kind="plain" aria-label={`更多：${name}`}>
                        更多
                      </Button>
                    </MenuButton>
                  </div>
                </td>
              </tr>
              {problem && (
                <tr className={styles.problem} aria-selected={isSelected}>
                  <td />
                  <td colSpan={5}>{problem}</td>
                </tr>
              )}
            </Fragment>
          );
        })}
      </tbody>
    </Table>
  );
}

interface NextStepProps {
  account: Account;
  isConnecting: boolean;
  onConnect: (accountId: string) => void;
}

/** What brings the account online, or leads to its chats. */
function NextStep({ account, isConnecting, onConnect }: NextStepProps) {
  const { data: capabilities } = useCapabilities();
  const { selectAccount, linkAccount, openPage } = useShell();
  const { id, provider, status, qrDataUrl } = account;
  const isUsable = provider !== 'demo' || capabilities?.demoProviderEnabled === true;

  function openChats() {
    selectAccount(id);
    openPage('chat');
  }

  if (!isUsable) return null;
  if (status === 'connected') {
    return (
      <Button size="small" onClick={openChats}>
        打开会话
      </Button>
    );
  }
  if (status === 'waiting_qr') {
    return qrDataUrl ? (
      <Button size="small" title="查看登录二维码" onClick={() => linkAccount(id)}>
        扫码
      </Button>
    ) : null;
  }
  if (provider === 'whatsapp_web') {
    const isInterrupted = ['connecting', 'reconnecting', 'degraded'].includes(status);
    return (
      <Button size="small" disabled={isConnecting} onClick={() => linkAccount(id)}>
        {isInterrupted ? '重新扫码' : '扫码登录'}
      </Button>
    );
  }
  return (
    <Button size="small" disabled={isConnecting} onClick={() => onConnect(id)}>
      {provider === 'demo' ? '连接' : '验证连接'}
    </Button>
  );
}
