/*
 * Calls the client hook once and hands the same object to the tabs and the due-time dialog, so a
 * save from any of them reports in the one line above the tab. A tab's body is unmounted when
 * another is chosen, which is why typed text goes up through onNotes instead of staying in the
 * tab. The two dialogs are rendered beside the tabs, not inside them.
 */
import { Suspense, useState } from 'react';
import type { Conversation, Message } from '../../../shared/types.ts';
import { AliasHeading } from '../../contacts/alias-heading.tsx';
import { Avatar } from '../../ui/avatar.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Tabs } from '../../ui/tabs.tsx';
import type { PanelTask, UnsavedNotes } from './client-facts.ts';
import styles from './client-panel.module.css';
import { OverviewTab } from './overview-tab.tsx';
import { TasksTab } from './tasks-tab.tsx';
import { useClientPanel } from './use-client-panel.ts';

/**
 * Overview and tasks are imported directly, since the panel opens on the former. These parts load
 * when first rendered, and each use sits in a Suspense without a fallback: nothing shows in that
 * place meanwhile, while the rest of the panel stays visible.
 */
const QuotesTab = onDemand(async () => (await import('./quotes-tab.tsx')).QuotesTab);
const TimelineTab = onDemand(async () => (await import('./timeline-tab.tsx')).TimelineTab);
const TaskDueDialog = onDemand(async () => (await import('./task-due-dialog.tsx')).TaskDueDialog);
const CustomerDetailDrawer = onDemand(
  async () => (await import('../../workbench/crm/customer/customer-detail-drawer.tsx')).CustomerDetailDrawer,
);

/**
 * The literal values give the tab state its type. A new entry also needs a branch in the body
 * below, or its tab would be empty.
 */
const tabs = [
  { value: 'overview', label: '概览' },
  { value: 'tasks', label: '待办' },
  { value: 'quotes', label: '报价' },
  { value: 'timeline', label: '时间线' },
] as const;

interface ClientPanelProps {
  conversation: Conversation;
  messages: readonly Message[];
  notes: UnsavedNotes;
  /**
   * Takes just the part that changed; the owner keeps the rest.
   */
  onNotes: (change: Partial<UnsavedNotes>) => void;
  onMessage: (messageId: string) => void;
}

/** Who the customer is, what was promised, offered and sold. */
export function ClientPanel({ conversation, messages, notes, onNotes, onMessage }: ClientPanelProps) {
  const { contactName, contactPhone, providerConversationId, contactAvatarUrl } = conversation;
  const client = useClientPanel(conversation);
  const { panel, snapshot, saving } = client;
  const [tab, setTab] = useState<(typeof tabs)[number]['value']>('overview');
  const { newTask, blocker } = notes;
  /** The task whose due time is being set; null for a new one. */
  const [scheduled, setScheduled] = useState<PanelTask | null>();
  // Undefined means closed. The scheduled task above needs a third state, so its dialog tests for
  // undefined and not for truth: null must open it.
  const [customerFile, setCustomerFile] = useState<'whole' | 'requirements'>();
  // Gives no handler while the snapshot is loading or the contact has no customer id, and the tabs
  // take that absence as the sign to offer no button.
  const fileOpener = (part: typeof customerFile) =>
    snapshot?.customerId ? () => setCustomerFile(part) : undefined;

  // The note on the missing number compares with null strictly, so it does not flash up while the
  // snapshot is still undefined. A load error takes precedence over the result of a save.
  return (
    <div className={styles.content}>
      <div className="row">
        <Avatar
          name={contactName}
          person={contactPhone || providerConversationId}
          url={contactAvatarUrl}
          size={32}
        />
        <AliasHeading conversation={conversation} />
      </div>
      {snapshot?.customerId === null && (
        <p className="note">还没有号码。在通讯录填写后，可以记录需求、外部报价和成交。</p>
      )}
      <Tabs
        label="客户摘要标签"
        value={tab}
        onChange={(chosen) => {
          // The saved or failed line belongs to the tab just left; without the reset it would
          // stand over the next one.
          setTab(chosen);
          saving.reset();
        }}
        tabs={[...tabs]}
      >
        <div className={styles.tab}>
          {panel.error && (
            <LoadError message={panel.error.message} busy={panel.isFetching} onRetry={panel.refetch} />
          )}
          {!panel.error && saving.error && <AlertLine>{saving.error.message}</AlertLine>}
          {!panel.error && saving.isSuccess && <StatusLine tone="good">已保存</StatusLine>}
          {tab === 'overview' && (
            <OverviewTab
              client={client}
              messages={messages}
              onMessage={onMessage}
              blocker={blocker}
              onBlocker={(text) => onNotes({ blocker: text })}
            />
          )}
          {tab === 'tasks' && (
            <TasksTab
              client={client}
              newTask={newTask}
              onNewTask={(typed) => onNotes({ newTask: typed })}
              onSchedule={setScheduled}
            />
          )}
          <Suspense>
            {tab === 'quotes' && (
              <QuotesTab
                client={client}
                onCustomer={fileOpener('whole')}
                onNewTask={() => setScheduled(null)}
              />
            )}
            {tab === 'timeline' && <TimelineTab client={client} onCustomer={fileOpener('requirements')} />}
          </Suspense>
        </div>
      </Tabs>
      {scheduled !== undefined && (
        <Suspense>
          <TaskDueDialog client={client} task={scheduled} onClose={() => setScheduled(undefined)} />
        </Suspense>
      )}
      {customerFile && snapshot?.customerId && (
        <Suspense>
          <CustomerDetailDrawer
            customerId={snapshot.customerId}
            isForRequirements={customerFile === 'requirements'}
            onClose={() => setCustomerFile(undefined)}
          />
        </Suspense>
      )}
    </div>
  );
}
