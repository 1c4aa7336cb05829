import { type ReactNode, Suspense, useEffect, useRef } from 'react';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { isFocusLost } from '../ui/focus-place.ts';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { PreservedView } from '../ui/preserved-view.tsx';
import { TodayWorkProvider } from '../workbench/crm/coach/today-work-provider.tsx';
import styles from './app-shell.module.css';
import { useShell } from './shell-context.ts';

const ChatWorkspace = onDemand(async () => (await import('../chat/chat-workspace.tsx')).ChatWorkspace);
const CrmWorkspace = onDemand(
  async () => (await import('../workbench/crm/list/crm-workspace.tsx')).CrmWorkspace,
);
const QuotesPage = onDemand(async () => (await import('../workbench/quotes-page.tsx')).QuotesPage);
const SettingsPage = onDemand(
  async () => (await import('../settings/settings-page.tsx')).WorkbenchSettingsPage,
);

/** The pages. One that was shown stays as it was left while another is open. */
export function ShellPages() {
  const { page } = useShell().route;
  const main = useRef<HTMLElement>(null);
  const lastPage = useRef(page);
  // A link in one page that leads to another is hidden with its own: the next press of Tab is for what it led to.
  useEffect(() => {
    if (page !== lastPage.current && isFocusLost()) main.current?.focus({ preventScroll: true });
    lastPage.current = page;
  }, [page]);

  return (
    <main ref={main} className={styles.page} tabIndex={-1}>
      <TodayWorkProvider>
        <ShellPage name="chat" active={page === 'chat' || page === 'contacts'} loading="正在打开聊天…">
          <ChatWorkspace centerView={page === 'contacts' ? 'contacts' : 'messages'} />
        </ShellPage>
        <ShellPage name="customers" active={page === 'customers'} loading="正在打开客户…">
          <CrmWorkspace />
        </ShellPage>
        <ShellPage name="quotes" active={page === 'quotes'} loading="正在打开报价…">
          <QuotesPage />
        </ShellPage>
        <ShellPage name="settings" active={page === 'settings'} loading="正在读取设置">
          <SettingsPage />
        </ShellPage>
      </TodayWorkProvider>
    </main>
  );
}

interface ShellPageProps {
  name: string;
  active: boolean;
  loading: string;
  children: ReactNode;
}

function ShellPage({ name, active, loading, children }: ShellPageProps) {
  return (
    <PreservedView name={name} active={active}>
      <ErrorBoundary title="页面暂时无法显示" description="重新加载后继续，已保存的内容不受影响。">
        <Suspense fallback={<Loading>{loading}</Loading>}>{children}</Suspense>
      </ErrorBoundary>
    </PreservedView>
  );
}

function Loading({ children }: { children: ReactNode }) {
  return (
    <div className={styles.start}>
      <StatusLine busy>{children}</StatusLine>
    </div>
  );
}
