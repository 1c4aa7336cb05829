import { requirementLabels } from '../../../../shared/crm/requirement-fields.ts';
import type { RequirementRecord } from '../../../../shared/crm/requirement-state.ts';
import { formatLocalDateTime } from '../../../format/dates.ts';
import { Fold } from '../../../ui/fold.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { type OpenSource, RequirementSource } from './requirement-source.tsx';

const actionLabels = { manual: '手工确认', propose: '建立候选', confirm: '确认候选', reject: '拒绝候选' };

interface RequirementHistoryProps {
  record: RequirementRecord;
  onSource: OpenSource | undefined;
}

export function RequirementHistory({ record, onSource }: RequirementHistoryProps) {
  const { history, sourceStatus } = record;
  return (
    <Fold form="line" title={`逐版历史（${history.length}）`}>
      <ol className="stack">
        {history.map(({ id, version, action, field, value, actorUserId, createdAt, reason, source }) => (
          <li key={id}>
            <p>
              <LatinText
                text={`v${version} · ${actionLabels[action]} · ${requirementLabels[field]}：${value ?? '待确认'}`}
              />
            </p>
            <p className="note">
              <LatinText text={`操作者 ${actorUserId} · ${formatLocalDateTime(createdAt)}`} />
              {reason && ` · ${reason}`}
            </p>
            <RequirementSource
              source={source}
              lost={sourceStatus[source.messageId ?? '']}
              onSource={onSource}
            />
          </li>
        ))}
      </ol>
    </Fold>
  );
}
