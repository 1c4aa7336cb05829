import { X } from 'lucide-react';
import type { TodayTask } from '../../../../shared/coach/today.ts';
import type { CrmWorkItem } from '../../../../shared/crm/crm-overview.ts';
import { formatShanghaiTime } from '../../../format/dates.ts';
import { Button, IconButton } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { useNowTicker } from '../../../ui/use-now-ticker.ts';
import styles from './today-work.module.css';
import { useTodayWork } from './today-work-context.ts';

/** The list for the day: first what was promised, then what the rules suggest. */
export function TodayWorkPanel() {
  const { items, count, dueTasks, openError } = useTodayWork();
  const customers = new Set(dueTasks.map((task) => task.customerId ?? task.contactId ?? task.conversationId));
  return (
    <section className={styles.panel} aria-label="今天要处理">
      {openError && <AlertLine>{openError}</AlertLine>}
      {dueTasks.length > 0 ? (
        <>
          <h3 className={styles.head}>
            到期与逾期待办{' '}
            <span className="note">
              待办/逾期 · {dueTasks.length} 项 / {customers.size} 位客户
            </span>
          </h3>
          {dueTasks.map((task) => (
            <DueTask key={task.id} task={task} />
          ))}
        </>
      ) : (
        <p className={styles.head}>今天没有到期或逾期的待办。{items.length === 0 && '今天没有急事'}</p>
      )}
      {items.length > 0 && <h3 className={styles.head}>经营提示（规则建议）</h3>}
      {items.map((task) => (
        <Hint key={task.id} task={task} />
      ))}
      {count > items.length && <p className={styles.head}>先看最急的 5 件 · 共 {count} 件</p>}
    </section>
  );
}

function DueTask({ task }: { task: CrmWorkItem }) {
  const { openConversation } = useTodayWork();
  const now = useNowTicker();
  const { name, nextAction, dueAt, conversationId } = task;
  const isOverdue = dueAt !== null && Date.parse(dueAt) < now;
  return (
    <div className={styles.task}>
      <div>
        <p className="two-lines" title={nextAction}>
          <LatinText text={`${name} · ${nextAction}`} />
        </p>
        <p className={isOverdue ? 'note text-bad' : 'note'}>
          {formatShanghaiTime(dueAt)} · {isOverdue ? '已到期' : '今天到期'}
        </p>
      </div>
      <Button size="small" onClick={() => openConversation(conversationId)}>
        打开会话处理
      </Button>
    </div>
  );
}

function Hint({ task }: { task: TodayTask }) {
  const { act, hide } = useTodayWork();
  const { title, evidence, action, actionLabel } = task;
  return (
    <div className={styles.task}>
      <div>
        <p>
          <LatinText text={title} />
        </p>
        <p className="note">
          <LatinText text={evidence} />
        </p>
      </div>
      <Button size="small" onClick={() => act(task)}>
        {action.kind === 'product' ? '补全' : actionLabel}
      </Button>
      <IconButton
        size="small"
        title="今天不再提示"
        label={`${title}，今天不再提示`}
        onClick={() => hide(task)}
      >
        <X />
      </IconButton>
    </div>
  );
}
