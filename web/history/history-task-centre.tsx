import { History, X } from 'lucide-react';
import { Suspense, useEffect, useState } from 'react';
import { tryStorage } from '../browser-storage.ts';
import { RailButton } from '../shell/rail-button.tsx';
import { IconButton } from '../ui/button.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { Toast } from '../ui/toast.tsx';
import { HistoryTaskNotifier } from './finished-tasks.ts';
import { useHistoryTasks } from './use-history-tasks.ts';

const ANNOUNCEMENT_MS = 5000;

const HistoryTaskDialog = onDemand(async () => (await import('./history-task-dialog.tsx')).HistoryTaskDialog);

/** Watches what brings earlier chats over in the background, tells when it has ended, and leads to all of it. */
export function HistoryTaskCentre() {
  const { data } = useHistoryTasks();
  const [notifier] = useState(() => new HistoryTaskNotifier());
  const [ended, setEnded] = useState<string[]>([]);
  const [isOpen, setIsOpen] = useState(false);
  const [wasOpened, setWasOpened] = useState(false);

  useEffect(() => {
    const storage = tryStorage(() => localStorage);
    const labels = data && storage ? notifier.collect(data, storage) : [];
    if (labels.length > 0) setEnded(labels);
  }, [data, notifier]);

  useEffect(() => {
    if (ended.length === 0) return;
    const timer = setTimeout(() => setEnded([]), ANNOUNCEMENT_MS);
    return () => clearTimeout(timer);
  }, [ended]);

  function open() {
    setEnded([]);
    setWasOpened(true);
    setIsOpen(true);
  }

  return (
    <>
      <RailButton
        icon={History}
        label="历史任务"
        title="历史记录 / 任务中心"
        aria-label="历史任务：历史记录 / 任务中心"
        onClick={open}
      />
      {ended.length > 0 && !isOpen && (
        <Toast
          action={
            <IconButton label="关闭后台任务提示" size="small" onClick={() => setEnded([])}>
              <X />
            </IconButton>
          }
        >
          {ended.join('、')} 的后台历史任务已结束，可在任务中心查看结果。
        </Toast>
      )}
      {wasOpened && (
        <Suspense>
          <HistoryTaskDialog active={isOpen} onClose={() => setIsOpen(false)} />
        </Suspense>
      )}
    </>
  );
}
