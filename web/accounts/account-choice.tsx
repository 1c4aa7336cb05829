import { ChevronRight } from 'lucide-react';
import type { Account } from '../../shared/types.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button, TextButton } from '../ui/button.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import styles from './account-linking-page.module.css';

interface AccountChoiceProps {
  accounts: Account[];
  onChoose: (accountId: string) => void;
  onNew: () => void;
}

/** An account that is linked again keeps its chats, so the earlier ones are offered before a new one is made. */
export function AccountChoice({ accounts, onChoose, onNew }: AccountChoiceProps) {
  const { openSettings } = useShell();
  return (
    <section className={styles.choice} aria-label="未完成的账号关联">
      <div>
        <h2 className="heading">继续使用已有账号</h2>
        <p className="note">优先使用原账号可保留聊天与客户关联；确认需要时再添加另一账号。</p>
      </div>
      <div className={styles.choices}>
        {accounts.map((account) => (
          <button
            key={account.id}
            type="button"
            className={styles.option}
            onClick={() => onChoose(account.id)}
          >
            <span className="clip" title={account.name}>
              {account.name}
            </span>
            <span className={styles.state}>
              {' · '}
              {account.phone ? <LatinText text={account.phone} /> : '待关联'} · {stateOf(account)}
            </span>
            <ChevronRight />
          </button>
        ))}
      </div>
      <div className="spread">
        <Button onClick={onNew}>添加另一账号</Button>
        <TextButton onClick={() => openSettings('accounts', 'more-accounts')}>管理待关联账号</TextButton>
      </div>
    </section>
  );
}

function stateOf({ status }: Account): string {
  if (status === 'connected') return '已连接';
  return status === 'logged_out' ? '已退出' : '待连接';
}
