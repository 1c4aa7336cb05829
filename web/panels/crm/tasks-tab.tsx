import { X } from 'lucide-react';
import { openTaskLimit } from '../../../shared/conversations/task-mirror.ts';
import type { ClientTask } from '../../../shared/crm/client-panel.ts';
import { apiClient } from '../../api/api-client.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { Button, IconButton, TextButton } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { Input } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { useNowTicker } from '../../ui/use-now-ticker.ts';
import { addStep } from '../../workbench/crm/open-step.ts';
import { isLate, openTasks, type PanelTask, timeText, type UnsavedNotes } from './client-facts.ts';
import styles from './client-panel.module.css';
import type { Client } from './use-client-panel.ts';

export const tasksAreFull = '未完成待办已满，请先完成或取消一条';

interface TasksTabProps {
  client: Client;
  newTask: UnsavedNotes['newTask'];
  onNewTask: (typed: UnsavedNotes['newTask']) => void;
  onSchedule: (task: PanelTask) => void;
}

export function TasksTab({ client, newTask, onNewTask, onSchedule }: TasksTabProps) {
  const { conversation, snapshot, isSaving, save } = client;
  if (!snapshot) return <StatusLine busy>正在读取待办…</StatusLine>;
  const { id } = conversation;
  const shown = openTasks(conversation, snapshot.tasks);
  const finished = snapshot.tasks.filter(({ done }) => done);
  const openCount = snapshot.tasks.length - finished.length;
  const isFull = openCount >= openTaskLimit;
  return (
    <>
      <p className="note">已确认任务和截止时间决定逾期；AI建议不会自动建立任务。</p>
      <div>
        <div className="spread">
          <h3 className="heading">待办清单</h3>
          <span className="note">
            {openCount}/{openTaskLimit}
          </span>
        </div>
        <ul className={styles.rows}>
          {shown.map((task) => (
            <OpenTask key={task.id} client={client} task={task} onSchedule={() => onSchedule(task)} />
          ))}
        </ul>
        {shown.length === 0 && <p className="soft">暂无待办</p>}
      </div>
      <form
        className={styles.addTask}
        onSubmit={(event) => {
          event.preventDefault();
          const { creation } = newTask;
          const text = newTask.text.trim();
          if (!text || !creation) return;
          save(
            () => addStep(creation, id, { text, dueAt: null }),
            () => onNewTask({ text: '' }),
          );
        }}
      >
        <Input
          aria-label="新增客户待办"
          placeholder="添加待办"
          maxLength={300}
          disabled={isFull}
          value={newTask.text}
          onChange={({ target }) => onNewTask(typedOn(newTask, target.value))}
        />
        <Button
          type="submit"
          aria-label="添加待办"
          title={isFull ? tasksAreFull : undefined}
          disabled={isFull || isSaving}
        >
          添加
        </Button>
      </form>
      {finished.length > 0 && (
        <Fold title={`已完成任务 · ${finished.length}`}>
          <ul className={styles.rows}>
            {finished.map((task) => (
              <li key={task.id}>
                <LatinText text={task.text} />
                <span className="spread note">
                  {endText(task)}
                  <Button
                    size="small"
                    title={isFull ? tasksAreFull : '重新打开此任务'}
                    disabled={isFull || isSaving}
                    onClick={() => save(() => apiClient.updateClientTask(id, task.id, { done: false }))}
                  >
                    重开
                  </Button>
                </span>
              </li>
            ))}
          </ul>
        </Fold>
      )}
    </>
  );
}

function endText({ metadata, completedAt }: ClientTask): string {
  if (metadata?.status === 'cancelled') return '已取消，记录保留';
  return completedAt ? `上次完成：${timeText(completedAt)}` : '完成时间未知';
}

interface OpenTaskProps {
  client: Client;
  task: PanelTask;
  onSchedule: () => void;
}

function OpenTask({ client: { conversation, isSaving, end }, task, onSchedule }: OpenTaskProps) {
  const { text, dueAt, metadata, isNextStep } = task;
  const now = useNowTicker(60_000);
  const late = isLate(task, now);
  const cancel = { action: 'cancel', reason: '业务员在客户待办中取消' } as const;
  return (
    <li>
      <Check
        aria-label={`完成待办 ${text}`}
        checked={false}
        disabled={isSaving}
        onChange={() => end(task, () => apiClient.updateClientTask(conversation.id, task.id, { done: true }))}
      >
        <LatinText text={text} />
      </Check>
      {isNextStep && <span className="note">会话下一步</span>}
      {!metadata && !isNextStep && <span className="note">旧任务 · 依据待核实</span>}
      <span className="spread note">
        <TextButton title="编辑到期时间" disabled={isSaving} onClick={onSchedule}>
          <span className={late ? 'text-bad' : undefined}>
            {dueAt ? `${timeText(dueAt)}${late ? ' 已超期' : ''}` : '设到期时间'}
          </span>
        </TextButton>
        <IconButton
          label={`取消待办 ${text}`}
          size="small"
          disabled={isSaving}
          onClick={() => end(task, () => apiClient.controlClientTask(conversation.id, task.id, cancel))}
        >
          <X />
        </IconButton>
      </span>
    </li>
  );
}

/** Who corrects a word means the same task; who writes over all of it has seen that one in the list, and means the next. */
function typedOn({ text: before, creation }: UnsavedNotes['newTask'], text: string): UnsavedNotes['newTask'] {
  const isSame = text[0] === before[0] || text.at(-1) === before.at(-1);
  return { text, creation: (isSame && creation) || new NewRecord() };
}
