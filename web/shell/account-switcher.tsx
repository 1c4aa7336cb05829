/*
 * Shows the selected account as an avatar button and opens a popover in which another account can
 * be chosen or a new one linked. The accounts come from a query, while the selection and the start
 * of linking belong to the shell, so the component holds no state of its own. What is clicked in
 * the popover goes to the shell, and the popover closes through the function that it hands to its
 * content.
 */
import { Check, Plus } from 'lucide-react';
import { accountStatuses } from '../accounts/account-status-badge.tsx';
import { useAccounts } from '../api/queries.ts';
import { Avatar } from '../ui/avatar.tsx';
import { Badge } from '../ui/badge.tsx';
import { RowText } from '../ui/card.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Popover, PopoverHead, PopoverItem } from '../ui/popover.tsx';
import styles from './navigation-rail.module.css';
import { useShell } from './shell-context.ts';

/** Shows whose chats are open, and changes to another number. */
export function AccountSwitcher() {
  // Until the query has data the list is empty, and the popover offers nothing but the entry for
  // adding an account.
  const { data: accounts = [] } = useAccounts();
  const { selectedAccountId, selectAccount, linkAccount } = useShell();
  // Undefined while the accounts load, or when the selected id is not among them. The button then
  // has no title, and the avatar falls back to the name 我 and the person "self".
  const selected = accounts.find(({ id }) => id === selectedAccountId);
  // An account that is still connecting or reconnecting counts as offline here, as it does in the
  // badges of the list.
  const isOnline = selected?.status === 'connected';

  return (
    <div className={styles.account}>
      <Popover
        label="账号切换"
        side="right"
        // Beside the navigation, not over it.
        distance={40}
        button={
          <button
            type="button"
            className={styles.switch}
            aria-label="切换账号"
            title={selected && `${selected.name} · ${accountStatuses[selected.status].label}`}
          >
            <Avatar
              name={selected?.name ?? '我'}
              person={selected?.phone || selected?.id || 'self'}
              url={selected?.avatarUrl}
              size={26}
            />
            <span className={styles.presence} data-on={isOnline || undefined} />
          </button>
        }
      >
        {(close) => (
          <>
            <PopoverHead>我的账号</PopoverHead>
            {accounts.map(({ id, name, phone, avatarUrl, status }) => (
              <PopoverItem
                key={id}
                aria-current={id === selectedAccountId || undefined}
                onClick={() => {
                  selectAccount(id);
                  close();
                }}
              >
                <Avatar name={name} person={phone || id} url={avatarUrl} />
                <RowText>
                  <span className="clip" title={name}>
                    {name}
                  </span>
                  <span className="note">{phone ? <LatinText text={phone} /> : '尚未登录'}</span>
                </RowText>
                <Badge form="plain" tone={status === 'connected' ? 'good' : undefined}>
                  {status === 'connected' ? '在线' : '离线'}
                </Badge>
                <Check visibility={id === selectedAccountId ? undefined : 'hidden'} />
              </PopoverItem>
            ))}
            <PopoverItem
              onClick={() => {
                // Without an id the shell links a new account instead of linking an existing one
                // again.
                close();
                linkAccount();
              }}
            >
              <Plus />
              添加账号
            </PopoverItem>
          </>
        )}
      </Popover>
      <button
        type="button"
        className={styles.add}
        title="添加账号"
        aria-label="添加账号"
        onClick={() => linkAccount()}
      >
        <Plus />
      </button>
    </div>
  );
}
