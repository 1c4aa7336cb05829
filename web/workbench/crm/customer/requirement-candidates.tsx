/*
 * Lists the pending candidates of one requirement record, each with its source and buttons to
 * confirm or reject it. Nothing is saved or remembered here: decisions go up through onDecide, and
 * the permission to replace a confirmed value comes back down as a candidate id. A candidate
 * leaves the list once the record that is passed in no longer has it as pending.
 */
import { requirementLabels } from '../../../../shared/crm/requirement-fields.ts';
import type { RequirementCandidate, RequirementRecord } from '../../../../shared/crm/requirement-state.ts';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { type OpenSource, RequirementSource } from './requirement-source.tsx';
import type { RequirementChange } from './use-requirement-action.ts';

interface RequirementCandidatesProps {
  record: RequirementRecord;
  disabled: boolean;
  /** The one that may take the place of a confirmed value. */
  replacing: string | undefined;
  onReplacing: (candidateId: string | undefined) => void;
  onDecide: (change: RequirementChange) => void;
  onSource: OpenSource | undefined;
}

/** What was proposed and nobody has decided on yet. */
export function RequirementCandidates({
  record,
  disabled,
  replacing,
  onReplacing,
  onDecide,
  onSource,
}: RequirementCandidatesProps) {
  const pending = record.candidates.filter(({ status }) => status === 'pending');
  return pending.map((candidate) => {
    const { id, field, value, conflict, stale, source, sourceUnavailable } = candidate;
    // One id is held for the whole list, so ticking the box of a second candidate unticks the
    // first.
    const mayReplace = id === replacing;
    // The candidate is named by its id, so value stays null. Only a confirmation carries
    // replaceConfirmed; for a rejection the spread of false adds no key.
    const decide = (action: 'confirm' | 'reject') =>
      onDecide({
        action,
        field,
        value: null,
        candidateId: id,
        ...(action === 'confirm' && { replaceConfirmed: mayReplace }),
      });
    // Confirming is blocked for a stale candidate, even with the box ticked, and for a conflicting
    // one until it is ticked. Rejecting waits for neither.
    return (
      <section key={id} className="stack" data-gap="tight" aria-label={`${requirementLabels[field]}候选`}>
        <p className="strong">
          <LatinText text={`${requirementLabels[field]}：${value}`} />
        </p>
        <p className="text-attention">
          <LatinText text={stateOf(candidate, record)} />
        </p>
        <RequirementSource source={source} lost={sourceUnavailable} onSource={onSource} />
        {conflict && (
          <Check checked={mayReplace} onChange={({ target }) => onReplacing(target.checked ? id : undefined)}>
            我已核对，允许此候选替换人工确认值
          </Check>
        )}
        <div className="row">
          <Button
            size="small"
            disabled={disabled || stale || (conflict && !mayReplace)}
            onClick={() => decide('confirm')}
          >
            确认候选
          </Button>
          <Button size="small" kind="plain" disabled={disabled} onClick={() => decide('reject')}>
            拒绝候选
          </Button>
        </div>
      </section>
    );
  });
}

/**
 * The first reason that fits wins, the loss of the source before staleness and that before a
 * conflict. One that is both stale and in conflict therefore shows only the stale text; with a
 * conflict alone and a confirmed value of 500 the line ends in '原值 500'.
 */
function stateOf(candidate: RequirementCandidate, { confirmed }: RequirementRecord): string {
  const { sourceUnavailable, stale, conflict, field } = candidate;
  if (sourceUnavailable === 'revoked') return '来源消息已撤回 · 不可确认';
  if (sourceUnavailable === 'missing') return '来源消息已删除或不可用 · 不可确认';
  if (stale) return '已有更新消息 · 须重新选取核对';
  return conflict ? `与人工确认值冲突 · 原值 ${confirmed[field]}` : '待人工确认';
}
