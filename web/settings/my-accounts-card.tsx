import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { Account } from '../../shared/types.ts';
import { accountProblem } from '../accounts/account-problem.ts';
import { AccountStatusBadge } from '../accounts/account-status-badge.tsx';
import { useAccounts } from '../api/queries.ts';
import { formatLocalDateTime } from '../format/dates.ts';
import { useShell } from '../shell/shell-context.ts';
import { Avatar } from '../ui/avatar.tsx';
import { Button } from '../ui/button.tsx';
import { Card, CardBody, ListRow, RowText } from '../ui/card.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { MenuButton } from '../ui/menu.tsx';
import { LoadError, SkeletonList } from '../ui/placeholders.tsx';
import { AccountRemovalDialog } from './accounts/account-removal-dialog.tsx';
import styles from './my-accounts-card.module.css';
import { useSettingsFeedback } from './settings-feedback.ts';

/** The numbers of this owner, and which of them the chat works with. */
export function MyAccountsCard() {
  const { data: accounts, error, refetch } = useAccounts();
  const { linkAccount } = useShell();
  const sayBelow = useSettingsFeedback();
  /** Its row goes with it, and its dialog has still to tell how that went. */
  const [managed, setManaged] = useState<Account>();
  return (
    <Card
      title="我的账号"
      note="选择用于聊天的账号，登录状态独立保存。"
      actions={
        <Button kind="primary" onClick={() => linkAccount()}>
          <Plus />
          添加账号
        </Button>
      }
    >
      {!accounts && !error && <SkeletonList rows={2} />}
      {!accounts && error && <LoadError message={error.message} onRetry={refetch} />}
      {accounts?.length === 0 && (
        <CardBody>
          <p className="soft">添加一个账号，用手机扫码即可开始。</p>
        </CardBody>
      )}
      {accounts?.map((account) => (
        <AccountRow
          key={account.id}
          account={account}
          onManage={() => setManaged(account)}
          isNumberShared={accounts.some(
            (other) => other.id !== account.id && account.phone && other.phone === account.phone,
          )}
        />
      ))}
      {managed && (
        <AccountRemovalDialog account={managed} onClose={() => setManaged(undefined)} onNotice={sayBelow} />
      )}
    </Card>
  );
}

interface AccountRowProps {
  account: Account;
  isNumberShared: boolean;
  onManage: () => void;
}

function AccountRow({ account, isNumberShared, onManage }: AccountRowProps) {
  const { selectedAccountId, selectAccount, linkAccount } = useShell();
  const { id, name, phone, avatarUrl, provider, status, lastConnectedAt } = account;
  const problem = accountProblem(account);
  const isSelected = id === selectedAccountId;
  return (
    <ListRow>
      <Avatar name={name} person={phone || id} url={avatarUrl} size={40} />
      <RowText>
        <h3 className="strong clip" title={name}>
          {name}
        </h3>
        <p className="note clip">
          {phone ? <LatinText text={phone} /> : '尚未登录'} · {provider}
          {isSelected && ' · 当前使用'}
        </p>
        <p className="note clip">
          {lastConnectedAt ? `最近连接：${formatLocalDateTime(lastConnectedAt)}` : '尚未连接'}
          {isNumberShared && ' · 同号码有多个账号，请核对通道与状态'}
        </p>
        {problem && <p className="note text-attention">{problem}</p>}
      </RowText>
      <span className={styles.status}>
        <AccountStatusBadge status={status} />
      </span>
      <span className={styles.actions}>
        {provider === 'whatsapp_web' && status !== 'connected' && (
          <Button size="small" onClick={() => linkAccount(id)}>
            扫码登录
          </Button>
        )}
        {!isSelected && (
          <Button size="small" kind="plain" onClick={() => selectAccount(id)}>
            设为当前
          </Button>
        )}
        <MenuButton items={[{ label: '管理 / 删除账号', kind: 'danger', action: onManage }]}>
          <Button size="small" kind="plain" aria-label={`更多：${name}`}>
            更多
          </Button>
        </MenuButton>
      </span>
    </ListRow>
  );
}
