/*
 * Draws the main navigation: the account switcher, a button for each page, the history tasks and
 * the help. The page buttons come from a list, a table leads from each id to the shell function
 * that opens the page, and the shell's route tells which button is current. A new page needs an
 * entry in both, under the same id that the route uses, or it would never be marked.
 */
import { BookUser, MessagesSquare, ReceiptText, Settings, UsersRound } from 'lucide-react';
import { webBasePath } from '../../shared/web-paths.ts';
import { HistoryTaskCentre } from '../history/history-task-centre.tsx';
import { AccountSwitcher } from './account-switcher.tsx';
import styles from './navigation-rail.module.css';
import { RailButton } from './rail-button.tsx';
import { useShell } from './shell-context.ts';
import { UsageHelp } from './usage-help.tsx';

/** The pages, in the order of the rail. */
export const railItems = [
  { id: 'chat', label: '会话', icon: MessagesSquare },
  { id: 'contacts', label: '通讯录', icon: BookUser },
  { id: 'customers', label: '客户', icon: UsersRound },
  { id: 'quotes', label: '报价', icon: ReceiptText },
  { id: 'settings', label: '设置', icon: Settings },
] as const;

export function NavigationRail() {
  const { route, openPage, openCustomers, openQuotes, openSettings } = useShell();
  // The wrappers keep the click event out: passed directly, `openCustomers`, `openQuotes` and
  // `openSettings` would take it for their first argument, a tab or a section.
  const open = {
    chat: () => openPage('chat'),
    contacts: () => openPage('contacts'),
    customers: () => openCustomers(),
    quotes: () => openQuotes(),
    settings: () => openSettings(),
  };
  return (
    <nav className={styles.rail} aria-label="主导航">
      <img className={styles.brand} src={`${webBasePath}/brand-symbol.png`} alt="KELVRA" />
      <AccountSwitcher />
      {railItems.map(({ id, label, icon }) => (
        <RailButton
          key={id}
          icon={icon}
          label={label}
          data-navigation={id}
          aria-current={route.page === id ? 'page' : undefined}
          onClick={open[id]}
        />
      ))}
      <HistoryTaskCentre />
      <div className={styles.foot}>
        <UsageHelp compact />
      </div>
    </nav>
  );
}
