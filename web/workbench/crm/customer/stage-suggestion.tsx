import { useMutation } from '@tanstack/react-query';
import { normalizeSalesStage } from '../../../../shared/conversations/sales-stage.ts';
import type { CustomerProfile } from '../../../../shared/crm/customer-profile.ts';
import { apiClient } from '../../../api/api-client.ts';
import { refreshCustomerWork } from '../../../api/refresh.ts';
import { Button } from '../../../ui/button.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { PrivateMark } from '../../../ui/private-mark.tsx';
import styles from './stage-suggestion.module.css';

interface StageSuggestionProps {
  suggestion: NonNullable<CustomerProfile['aiSuggestion']>;
  profile: CustomerProfile;
  onAdopted: () => void;
}

/** How far a model takes the sale to be. It counts once a person has taken it over. */
export function StageSuggestion({ suggestion, profile, onAdopted }: StageSuggestionProps) {
  const { conversationId, reason } = suggestion;
  const stage = normalizeSalesStage(suggestion.stage);
  const chat = profile.conversations.find(({ id }) => id === conversationId);
  const source = chat?.accountName ?? '原会话';
  const known = profile.contacts.find(({ id }) => id === chat?.contactId)?.salesProgress;
  const isAdopted = known?.confirmed && known.stage === stage;
  const adopt = useMutation({
    async mutationFn() {
      if (!stage) throw new Error('这条建议不能直接采用，请手动选择阶段');
      await apiClient.saveClientOpportunity(conversationId, { stageOverride: stage });
    },
    onSuccess: onAdopted,
    onSettled: refreshCustomerWork,
  });
  const shown = stage ?? `历史值：${suggestion.stage} · 待人工选择`;
  return (
    <div className={styles.suggestion}>
      <div className="spread">
        <p>
          <PrivateMark>{isAdopted ? 'AI 建议' : 'AI 建议（尚未确认）'}</PrivateMark>{' '}
          <LatinText text={[shown, reason, `来源：${source}`].filter(Boolean).join(' · ')} />
        </p>
        <Button
          size="small"
          busy={adopt.isPending}
          disabled={!stage || isAdopted}
          onClick={() => adopt.mutate()}
        >
          人工确认采用
        </Button>
      </div>
      {adopt.isSuccess && <StatusLine tone="good">已人工确认阶段</StatusLine>}
      {adopt.error && <AlertLine>{adopt.error.message}</AlertLine>}
    </div>
  );
}
