import type { ConversationTraitFeedback } from '../../../shared/intelligence/conversation-analysis.ts';
import type { Findings } from './intent-rules.ts';

/** What the user says of a trait holds over what was found: a rejected one goes, with the steps that it suggests. */
export function applyTraitFeedback(
  { traits, followups }: Findings,
  feedback: readonly Pick<ConversationTraitFeedback, 'traitKey' | 'verdict' | 'correctionText'>[],
): Findings {
  const verdicts = new Map(feedback.map((verdict) => [verdict.traitKey, verdict]));
  const isRejected = (key = '') => verdicts.get(key)?.verdict === 'rejected';
  return {
    traits: traits
      .filter(({ key }) => !isRejected(key))
      .map((trait) => {
        const verdict = verdicts.get(trait.key);
        return verdict ? { ...trait, confidence: 0.98, value: verdict.correctionText || trait.value } : trait;
      }),
    followups: followups.filter(({ sourceKey }) => !isRejected(sourceKey.split(':', 1)[0])),
  };
}
