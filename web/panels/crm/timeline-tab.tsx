import type { TaskChange } from '../../../shared/crm/crm-workflow.ts';
import { Button } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { RequirementsReference } from '../../workbench/quotation/reference/requirements-reference.tsx';
import { timeText } from './client-facts.ts';
import styles from './client-panel.module.css';
import type { Client } from './use-client-panel.ts';

const actionWords: Record<TaskChange['action'], string> = {
  created: '建立',
  updated: '修改',
  rescheduled: '改期',
  completed: '完成',
  confirm: '确认',
  cancel: '取消',
  snooze: '稍后提醒',
  notified: '已提醒',
};

interface TimelineTabProps {
  client: Client;
  /** Absent while the contact is no customer. */
  onCustomer: (() => void) | undefined;
}

export function TimelineTab({ client: { conversation, snapshot }, onCustomer }: TimelineTabProps) {
  const changes = (snapshot?.tasks ?? []).flatMap(({ id, text, metadata }) =>
    (metadata?.changes ?? []).map((change, place) => ({ key: `${id} ${place}`, text, ...change })),
  );
  return (
    <>
      <div>
        <RequirementsReference conversationId={conversation.id} />
        {onCustomer && (
          <Button size="small" onClick={onCustomer}>
            到客户档案复核需求
          </Button>
        )}
      </div>
      <div>
        <h3 className="heading">人工处理记录</h3>
        <ul className={styles.rows}>
          {changes.map(({ key, at, text, action, reason }) => (
            <li key={key}>
              <span className="note">{timeText(at)}</span>
              <LatinText text={`${text} · ${actionWords[action]}：${reason}`} />
            </li>
          ))}
        </ul>
        <p className="note">阶段以人工确认为准。AI建议与需求摘要仅供参考。</p>
      </div>
    </>
  );
}
