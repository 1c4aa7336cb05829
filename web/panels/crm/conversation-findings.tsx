/*
 * Lists what the analysis says of the customer and lets the user confirm, correct, reject or undo
 * it. Trait and Suggestion only report clicks; the requests are made in ConversationFindings,
 * through a single mutation, so one busy flag locks the buttons that send and one error line
 * serves them all. Answers to trait feedback go straight into the query cache, and every change,
 * failed or not, ends with a refresh of the customer's work.
 */
import { type UseQueryResult, useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type {
  ConversationFollowUp,
  ConversationIntelligence,
  CustomerTrait,
  Level,
} from '../../../shared/intelligence/conversation-analysis.ts';
import { languageDisplay } from '../../../shared/translation/languages.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { refreshCustomerWork } from '../../api/refresh.ts';
import { Button, TextButton } from '../../ui/button.tsx';
import { Input } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { timeText } from './client-facts.ts';
import styles from './client-panel.module.css';

/**
 * Record makes the compiler ask for a label if a level is added.
 */
const levels: Record<Level, string> = { high: '高', medium: '中', low: '低' };

interface ConversationFindingsProps {
  conversationId: string;
  /**
   * The owner runs the query and also reads it for its own facts, so both show the same state of
   * the analysis.
   */
  intelligence: UseQueryResult<ConversationIntelligence>;
  onMessage: (messageId: string) => void;
}

/** What the chat says of the customer. The user's verdicts hold in every later analysis. */
export function ConversationFindings({ conversationId, intelligence, onMessage }: ConversationFindingsProps) {
  const { data, error, isPending, isFetching, refetch } = intelligence;
  // The mutation's variable is itself the request to make, so quite different calls can share its
  // pending and error state. What onSettled returns is awaited, so the buttons stay locked until a
  // returned promise is done.
  const change = useMutation({
    mutationFn: (ask: () => Promise<unknown>) => ask(),
    onSettled: () => refreshCustomerWork(),
  });
  // The cache is written after the answer has arrived. If the request fails, the await throws
  // first, the known analysis stays as it was, and the message appears through change.error.
  // Follow-ups and a new analysis do not pass through here; they rely on the refresh.
  const show = async (answer: Promise<ConversationIntelligence>) =>
    queryClient.setQueryData(queryKeys.intelligence(conversationId), await answer);
  const analysis = data?.analysis;
  // These are drawn from the feedback and not from the traits, so that a rejected one still has a
  // row from which it can be undone.
  const rejected = data?.feedback.filter(({ verdict }) => verdict === 'rejected') ?? [];
  // A completed or dismissed suggestion drops out once fresh data arrives. The list does not
  // depend on the analysis, so it can show without one.
  const suggested = data?.followups.filter(({ status }) => status === 'pending') ?? [];
  // Undoing a confirmation and undoing a rejection are the same request: the feedback for that key
  // is deleted.
  const forget = (traitKey: string) =>
    change.mutate(() => show(apiClient.deleteTraitFeedback(conversationId, traitKey)));

  // The error and the data are tested separately, because a failed refetch leaves the earlier data
  // in place: both can be on screen. In a verdict, an empty or absent correction is left out of
  // the request altogether instead of being sent as a blank value.
  return (
    <Fold title="客户分析" summary={analysis && `意向${levels[analysis.buyingIntent]}`} open>
      {isPending && <StatusLine busy>正在分析聊天…</StatusLine>}
      {error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
      {change.error && <AlertLine>{change.error.message}</AlertLine>}
      {data && !analysis && <p className="soft">这里只有导入的聊天记录，收到新消息后再分析。</p>}
      {analysis && (
        <>
          <p>
            <LatinText text={analysis.summary} />
          </p>
          <p className="note">
            采购意向{levels[analysis.buyingIntent]} · 风险{levels[analysis.riskLevel]} · 建议：
            {analysis.nextAction}
          </p>
          {analysis.error && <p className="note text-attention">{analysis.error}</p>}
          <ul className={styles.rows} aria-label="客户特征">
            {analysis.traits.map((trait) => (
              <Trait
                key={trait.key}
                trait={trait}
                isConfirmed={data.feedback.some(({ traitKey }) => traitKey === trait.key)}
                isBusy={change.isPending}
                onMessage={onMessage}
                onForget={() => forget(trait.key)}
                onVerdict={(verdict, correctionText) =>
                  change.mutate(() =>
                    show(
                      apiClient.saveTraitFeedback(conversationId, {
                        traitKey: trait.key,
                        traitLabel: trait.label,
                        verdict,
                        ...(correctionText && { correctionText }),
                      }),
                    ),
                  )
                }
              />
            ))}
            {rejected.map(({ traitKey, traitLabel }) => (
              <li key={traitKey}>
                <span className="spread note">
                  已排除：{traitLabel}
                  <TextButton disabled={change.isPending} onClick={() => forget(traitKey)}>
                    撤销
                  </TextButton>
                </span>
              </li>
            ))}
          </ul>
        </>
      )}
      {suggested.length > 0 && (
        <div>
          <h3 className="strong">跟进建议</h3>
          <ul className={styles.rows}>
            {suggested.map((followup) => (
              <Suggestion
                key={followup.id}
                followup={followup}
                isBusy={change.isPending}
                onEnd={(status) => change.mutate(() => apiClient.updateFollowup(followup.id, status))}
              />
            ))}
          </ul>
        </div>
      )}
      {analysis && (
        <div className="spread note">
          {timeText(analysis.generatedAt)}
          <Button
            size="small"
            busy={change.isPending}
            onClick={() => change.mutate(() => apiClient.analyzeConversation(conversationId))}
          >
            重新分析
          </Button>
        </div>
      )}
    </Fold>
  );
}

interface TraitProps {
  trait: CustomerTrait;
  /** By the user, perhaps with a value of their own. */
  isConfirmed: boolean;
  /**
   * True while any change of this chat is under way, not just one to this trait.
   */
  isBusy: boolean;
  onMessage: (messageId: string) => void;
  /**
   * A correction comes with 'confirmed' only: the user vouches for the value they typed.
   */
  onVerdict: (verdict: 'confirmed' | 'rejected', correctionText?: string) => void;
  onForget: () => void;
}

/**
 * Shows one trait, with either its buttons or the correction form. A language value is turned into
 * a name only if it looks like a code: "en" and "pt-BR" match the pattern, while "English" does
 * not, having more than three letters before any separator, and is shown as written.
 */
function Trait({ trait, isConfirmed, isBusy, onMessage, onVerdict, onForget }: TraitProps) {
  const { label, value, evidenceMessageIds } = trait;
  // The last id counts as the newest. With no evidence this is undefined and the link to the
  // message is left out.
  const newest = evidenceMessageIds.at(-1);
  // Until the user has written something else, it is a code.
  const isLanguage = trait.key === 'language' && /^[a-z]{2,3}(?:[-_]\w+)?$/i.test(value);
  // Undefined means the form is closed, an empty string that it is open with nothing typed. A test
  // for truth would close it as soon as the field was emptied.
  const [correction, setCorrection] = useState<string>();
  return (
    <li>
      <span>
        <span className="strong">{label}</span>{' '}
        <LatinText text={isLanguage ? languageDisplay(value).label : value} />
      </span>
      {correction === undefined ? (
        <span className="row wrap note">
          {newest && <TextButton onClick={() => onMessage(newest)}>看原消息</TextButton>}
          {isConfirmed ? (
            <>
              已确认
              <TextButton disabled={isBusy} onClick={onForget}>
                撤销
              </TextButton>
            </>
          ) : (
            <>
              <TextButton
                disabled={isBusy}
                aria-label={`确认 ${label}`}
                onClick={() => onVerdict('confirmed')}
              >
                确认
              </TextButton>
              <TextButton aria-label={`更正 ${label}`} onClick={() => setCorrection('')}>
                更正
              </TextButton>
              <TextButton
                disabled={isBusy}
                aria-label={`排除 ${label}`}
                onClick={() => onVerdict('rejected')}
              >
                排除
              </TextButton>
            </>
          )}
        </span>
      ) : (
        <form
          className={styles.addTask}
          onSubmit={(event) => {
            // Otherwise the browser would submit the form itself and reload the page.
            event.preventDefault();
            // Blank input is no correction; passing it on would confirm the old value, since an
            // empty text is dropped from the request.
            if (!correction.trim()) return;
            onVerdict('confirmed', correction.trim());
            // The form closes without waiting for the answer; a failure shows in the parent's
            // error line.
            setCorrection(undefined);
          }}
        >
          <Input
            autoFocus
            aria-label={`${label} 的正确内容`}
            maxLength={500}
            value={correction}
            onChange={({ target }) => setCorrection(target.value)}
            onKeyDown={({ key }) => {
              // Escape leaves without saving and drops what was typed.
              if (key === 'Escape') setCorrection(undefined);
            }}
          />
          <Button type="submit" disabled={isBusy || !correction.trim()}>
            保存
          </Button>
        </form>
      )}
    </li>
  );
}

interface SuggestionProps {
  followup: ConversationFollowUp;
  isBusy: boolean;
  /**
   * Either status ends the suggestion, as only pending ones are listed.
   */
  onEnd: (status: 'completed' | 'dismissed') => void;
}

function Suggestion({ followup: { title, reason, dueAt }, isBusy, onEnd }: SuggestionProps) {
  return (
    <li>
      {title}
      <span className="note">
        {reason} · {timeText(dueAt)} 前
      </span>
      <span className="row note">
        <TextButton disabled={isBusy} aria-label={`完成建议 ${title}`} onClick={() => onEnd('completed')}>
          完成
        </TextButton>
        <TextButton disabled={isBusy} aria-label={`忽略建议 ${title}`} onClick={() => onEnd('dismissed')}>
          忽略
        </TextButton>
      </span>
    </li>
  );
}
