import type { DraftReference, DraftResult, ReplyDraft } from '../../../shared/ai-drafts/draft.ts';
import { draftSafeText, safeText } from '../ai-models/text-safety.ts';
import { withPlainDigits } from '../commercial-claims/amounts.ts';
import type { Redact } from './draft-context.ts';
import { normalizeDraftResponse } from './normalize-answer.ts';
import { naturalDraftGreeting } from './recovery-copy.ts';

// With all that belongs to one symbol; a joiner elsewhere is part of a script.
const emoji =
  /\p{RI}\p{RI}|\p{Extended_Pictographic}(?:\p{EMod}|\p{VS}|\u20e3|[\u{e0020}-\u{e007f}]|\u200d\p{Extended_Pictographic})*/gu;

/** The model's answer without private lines, names, symbols and sources that it was never given. */
export function cleanDraftAnswer(
  answer: unknown,
  { language, redact, references }: { language: string; redact: Redact; references: DraftReference[] },
): DraftResult {
  const result = normalizeDraftResponse(answer);
  const safe = (text: string) => safeText(text, redact);
  const cleaned = <Draft extends ReplyDraft>(draft: Draft): Draft => ({
    ...draft,
    text: naturalDraftGreeting(
      redact(draftSafeText(withPlainDigits(draft.text)))
        .replace(emoji, '')
        .trim(),
      language,
    ),
    note: safe(draft.note),
  });
  const [steady, push] = result.drafts;
  return {
    ...result,
    stageReason: safe(result.stageReason),
    concern: safe(result.concern),
    missing: result.missing.map(safe).filter(Boolean),
    drafts: [cleaned(steady), cleaned(push)],
    refs: result.refs.flatMap((named) => references.find((given) => isSame(given, named)) ?? []),
  };
}

function isSame(given: DraftReference, named: DraftReference): boolean {
  if (given.type !== named.type) return false;
  return given.type === 'knowledge' ? given.id === named.id : given.label === named.label;
}
