import { useState } from 'react';
import type { HistoryTasks } from '../../shared/history/history-records.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button } from '../ui/button.tsx';
import { Field, Fields } from '../ui/field.tsx';
import { Modal } from '../ui/modal.tsx';
import { LoadError } from '../ui/placeholders.tsx';
import { Select } from '../ui/select.tsx';
import { Tabs } from '../ui/tabs.tsx';
import { ChatExportImportPanel } from './chat-export-import-panel.tsx';
import { DeviceHistorySection } from './device-history-section.tsx';
import { ImportBatchList } from './import-batch-list.tsx';
import { useDeviceRequests } from './use-device-requests.ts';
import { useHistoryTasks } from './use-history-tasks.ts';

type HistoryTab = 'tasks' | 'files';

interface HistoryTaskDialogProps {
  active: boolean;
  onClose: () => void;
}

/** What brings earlier chats over, account by account: from the phone, and from files. */
export function HistoryTaskDialog({ active, onClose }: HistoryTaskDialogProps) {
  const { selectedAccountId } = useShell();
  const tasks = useHistoryTasks();
  const [chosenId, setChosenId] = useState<string>();
  const [tab, setTab] = useState<HistoryTab>('tasks');
  const accounts = tasks.data?.accounts ?? [];
  const account =
    accounts.find(({ id }) => id === chosenId) ??
    accounts.find(({ id }) => id === selectedAccountId) ??
    accounts[0];

  return (
    <Modal
      title="历史记录 / 任务中心"
      width="wide"
      active={active}
      onClose={onClose}
      actions={<Button onClick={onClose}>关闭界面，后台继续</Button>}
    >
      <p className="soft">
        后台任务仅在软件运行期间执行。关闭此界面不取消任务；退出软件后请在此核对中断情况。
      </p>
      <Fields size="wide">
        <Field label="所属账号">
          <Select
            aria-label="历史任务账号"
            value={account?.id ?? ''}
            onChange={(event) => setChosenId(event.target.value)}
          >
            {tasks.data && !account && <option value="">暂无账号</option>}
            {accounts.map(({ id, name, status }) => (
              <option key={id} value={id}>
                {name} · {status === 'connected' ? '在线' : '未连接'}
              </option>
            ))}
          </Select>
        </Field>
      </Fields>
      {tasks.error && (
        <LoadError
          message={`无法读取任务：${tasks.error.message}`}
          retryLabel="重新读取"
          onRetry={tasks.refetch}
        />
      )}
      <AccountHistory
        key={account?.id}
        account={account}
        tasks={tasks.data}
        active={active}
        tab={tab}
        onTab={setTab}
        onOpenChat={onClose}
      />
    </Modal>
  );
}

interface AccountHistoryProps {
  account: HistoryTasks['accounts'][number] | undefined;
  tasks: HistoryTasks | undefined;
  active: boolean;
  tab: HistoryTab;
  onTab: (tab: HistoryTab) => void;
  onOpenChat: () => void;
}

/** Made anew for each account. What its phone was asked for outlives a look at the other tab. */
function AccountHistory({ account, tasks, active, tab, onTab, onOpenChat }: AccountHistoryProps) {
  const requests = useDeviceRequests();
  return (
    <Tabs
      label="历史任务分类"
      value={tab}
      onChange={onTab}
      tabs={[
        { value: 'tasks', label: '任务与覆盖范围' },
        { value: 'files', label: '选择文件导入' },
      ]}
    >
      {tab === 'tasks' && (
        <div className="stack" data-gap="wide">
          <DeviceHistorySection account={account} active={active} requests={requests} />
          <ImportBatchList
            accountId={account?.id}
            batches={tasks?.imports ?? []}
            onShowImport={() => onTab('files')}
          />
        </div>
      )}
      {tab === 'files' && account && (
        <ChatExportImportPanel accounts={[account]} defaultAccountId={account.id} onOpenChat={onOpenChat} />
      )}
      {tab === 'files' && tasks && !account && <p className="soft">添加账号后，才能导入聊天记录。</p>}
    </Tabs>
  );
}
