import type { DraftPreference, DraftResult, DraftTone, ReplyDraft } from '../../../shared/ai-drafts/draft.ts';
import { bilingualText, lineLabel } from '../../../shared/ai-drafts/draft-language.ts';
import type { CommercialEvidence, EvidenceProduct } from '../commercial-claims/evidence.ts';
import { ungroundedCommercialClaim } from '../commercial-claims/evidence-check.ts';
import { isConfirmation, trimmedSentences, withoutThanks } from './draft-words.ts';
import { localCopy } from './recovery-copy.ts';
import { draftSimilarity } from './similarity.ts';

/** What a model may read of a product, and a draft may say. */
export interface DraftProduct extends EvidenceProduct {
  specifications: string;
  specs: Record<string, string>;
  certifications: string;
}

export interface DraftEvidence extends CommercialEvidence {
  products: readonly DraftProduct[];
}

export interface DraftReview {
  result: DraftResult;
  similarity: number;
}

/** Takes out every sentence whose numbers and promises nothing supports. No model is asked again. */
export function reviewDraftPair(
  result: DraftResult,
  preference: DraftPreference,
  evidence: DraftEvidence,
): DraftReview {
  const isSupported = (sentence: string) => !ungroundedCommercialClaim(sentence, evidence);
  const [steady, push] = result.drafts;
  const reviewed = (draft: ReplyDraft) => ({ ...draft, ...reviewedText(draft, preference, isSupported) });
  const drafts: DraftResult['drafts'] = [
    { ...reviewed(steady), tone: 'steady' },
    { ...reviewed(push), tone: 'push' },
  ];
  return {
    result: { ...result, drafts },
    similarity: draftSimilarity(drafts[0].text, drafts[1].text),
  };
}

function reviewedText(
  { text, note }: ReplyDraft,
  preference: DraftPreference,
  isSupported: (sentence: string) => boolean,
): { text: string; note: string } {
  const lines = text.split('\n').map((line) => line.trim());
  const saidIn = (line: string) => trimmedSentences(line).map(withoutThanks).filter(Boolean);
  const unsupported = new Set(lines.flatMap(saidIn).filter((said) => !isSupported(said)));
  const isKept = (said: string) => unsupported.size === 0 || !(unsupported.has(said) || isConfirmation(said));
  const kept = new Set<string>();
  // A language label outlives its sentence: without it the Chinese counterpart would pass for Japanese.
  let label = '';
  for (const line of lines) {
    label = lineLabel(line).label || label;
    for (const said of saidIn(line).filter(isKept)) {
      kept.add(said.startsWith(label) ? said : label + said);
      label = '';
    }
  }
  if (unsupported.size === 0) return { text: [...kept].join('\n'), note };
  const confirmation = bilingualText(
    localCopy(preference.language).confirm,
    localCopy('zh').confirm,
    preference,
  );
  return {
    text: [...kept, confirmation].join('\n'),
    note: '无依据的数字句已改为待工厂确认，其余沟通内容保留。',
  };
}

/** What is said instead of a draft that can't be used: about the product or quotation at hand. */
export function recoveryText(
  tone: DraftTone,
  preference: DraftPreference,
  { products, quotes }: DraftEvidence,
): string {
  const model = products.length > 0 ? products[0]?.model : quotes[0]?.lines[0]?.model;
  const quotation = quotes.find(({ status }) => status !== 'void')?.number;
  const names = [model, quotation].flatMap((name) => name || []);
  const about = (subjects: string[]) => (subjects.length > 0 ? `${subjects.join(' · ')}: ` : '');
  const { language } = preference;
  return bilingualText(
    about(names.filter((name) => isReadable(name, language))) + localCopy(language)[tone],
    about(names) + localCopy('zh')[tone],
    preference,
  );
}

/** A line with Chinese characters counts as Chinese: of what the owner wrote in them, nothing is left for the customer. */
export function isReadable(text: string, language: string): boolean {
  return /^(?:zh|ja)/.test(language) || !/\p{Script=Han}/u.test(text);
}
