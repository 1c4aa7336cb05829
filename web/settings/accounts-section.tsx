import { Suspense, useState } from 'react';
import { clearHealthFilter, useHealthFilter } from '../data-health/use-health-filter.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button } from '../ui/button.tsx';
import { CardPart } from '../ui/card.tsx';
import { Fold } from '../ui/fold.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { useMediaRetention } from './accounts/attachment-retention.tsx';
import { MyAccountsCard } from './my-accounts-card.tsx';

const AccountsPage = onDemand(async () => (await import('./accounts/accounts-page.tsx')).AccountsPage);
const ContactsPage = onDemand(async () => (await import('../contacts/contacts-page.tsx')).ContactsPage);

export function AccountsSection() {
  const isCompleting = useHealthFilter() === 'customers';
  const [isOpen, setIsOpen] = useState(isCompleting);
  const [wasCompleting, setWasCompleting] = useState(isCompleting);
  if (isCompleting !== wasCompleting) {
    setWasCompleting(isCompleting);
    if (isCompleting) setIsOpen(true);
  }
  return (
    <>
      <MyAccountsCard />
      <Fold id="more-accounts" form="card" title="更多账号操作" open={isOpen} onToggle={setIsOpen}>
        {isOpen && <MoreAccountActions isCompleting={isCompleting} />}
      </Fold>
    </>
  );
}

function MoreAccountActions({ isCompleting }: { isCompleting: boolean }) {
  const { openPage } = useShell();
  const { data: retention } = useMediaRetention();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      {isCompleting ? (
        <CardPart id="health-customers" title="补全客户资料">
          <Suspense fallback={<StatusLine busy>正在读取客户资料…</StatusLine>}>
            <ContactsPage healthCustomers onClearHealth={clearHealthFilter} />
          </Suspense>
        </CardPart>
      ) : (
        <div className="spread">
          <p className="soft">联系人添加、同步与管理统一在通讯录处理。</p>
          <Button onClick={() => openPage('contacts')}>打开通讯录</Button>
        </div>
      )}
      <Fold
        title="账号维护"
        summary={retention && (retention.mode === 'days' ? `附件保留 ${retention.days} 天` : '附件不保留')}
        open={isOpen}
        onToggle={setIsOpen}
      >
        {isOpen && (
          <Suspense fallback={<StatusLine busy>正在读取账号操作…</StatusLine>}>
            <AccountsPage />
          </Suspense>
        )}
      </Fold>
    </>
  );
}
