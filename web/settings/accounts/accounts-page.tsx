import { Plus, RefreshCw, Smartphone } from 'lucide-react';
import { useState } from 'react';
import type { Account } from '../../../shared/types.ts';
import { useAccounts, useCapabilities } from '../../api/queries.ts';
import { Button } from '../../ui/button.tsx';
import { Remark } from '../../ui/notes.tsx';
import { EmptyState, LoadError, SkeletonList } from '../../ui/placeholders.tsx';
import { AccountRemovalDialog } from './account-removal-dialog.tsx';
import { AccountsTable } from './accounts-table.tsx';
import { AddAccountDialog } from './add-account-dialog.tsx';
import { AttachmentRetention } from './attachment-retention.tsx';
import { OutcomeNotice } from './outcome-notice.tsx';

interface Outcome {
  tone: 'good' | 'bad';
  text: string;
}

/** Every account of the owner with its channel, and what can be done with it. */
export function AccountsPage() {
  const { data: accounts, error, isFetching, refetch } = useAccounts();
  const { data: capabilities } = useCapabilities();
  const [outcome, setOutcome] = useState<Outcome>();
  const [isAdding, setIsAdding] = useState(false);
  const [managed, setManaged] = useState<Account>();
  const succeed = (text: string) => setOutcome({ tone: 'good', text });
  const fail = (text: string) => setOutcome({ tone: 'bad', text });

  const addButton = (
    <Button onClick={() => setIsAdding(true)}>
      <Plus />
      添加账号
    </Button>
  );
  return (
    <section className="stack" aria-label="Quorvel账号">
      <header className="row">
        <div className="grow">
          <p className="note">CHANNEL ACCOUNTS</p>
          <h2 className="heading">Quorvel账号</h2>
          <p className="soft">每个账号独立保存会话、联系人、权限和连接状态。</p>
        </div>
        <Button title="刷新账号状态" disabled={isFetching} onClick={() => refetch()}>
          <RefreshCw />
          刷新
        </Button>
        {addButton}
      </header>
      {capabilities?.officialOnly === false && (
        <Remark tone="attention">
          WhatsApp Web 是非官方通道，适合本机试用和愿意承担风险的场景，不承诺永久在线或零封号风险。
        </Remark>
      )}
      {outcome && (
        <OutcomeNotice tone={outcome.tone} onClose={() => setOutcome(undefined)}>
          {outcome.text}
        </OutcomeNotice>
      )}
      <AttachmentRetention onSaved={succeed} onFailed={fail} />
      {!accounts && !error && <SkeletonList />}
      {!accounts && error && <LoadError message={error.message} onRetry={refetch} />}
      {accounts?.length === 0 && (
        <EmptyState
          icon={<Smartphone size={24} />}
          title="还没有 WhatsApp 账号"
          description="可用 WhatsApp Web 扫码关联手机，也可通过 Meta Cloud API 接入官方号码。"
          action={addButton}
        />
      )}
      {accounts && accounts.length > 0 && (
        <AccountsTable
          accounts={accounts}
          onManage={setManaged}
          onStart={() => setOutcome(undefined)}
          onSuccess={succeed}
          onFailure={fail}
        />
      )}
      {isAdding && <AddAccountDialog onClose={() => setIsAdding(false)} />}
      {managed && (
        <AccountRemovalDialog account={managed} onClose={() => setManaged(undefined)} onNotice={succeed} />
      )}
    </section>
  );
}
