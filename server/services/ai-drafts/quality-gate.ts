import type { DraftPreference, DraftResult, ReplyDraft } from '../../../shared/ai-drafts/draft.ts';
import {
  baseLanguage,
  bilingualText,
  draftLanguageParts,
  normalizedDraftLanguage,
} from '../../../shared/ai-drafts/draft-language.ts';
import { amountsIn } from '../commercial-claims/amounts.ts';
import { clausesOf } from '../commercial-claims/clauses.ts';
import { namesDate } from '../commercial-claims/topics.ts';
import { saying } from '../commercial-claims/trade-words/patterns.ts';
import { isConfirmation, trimmedSentences, withoutThanks, wordCount } from './draft-words.ts';
import { localCopy } from './recovery-copy.ts';
import { type DraftEvidence, type DraftReview, isReadable, recoveryText } from './review.ts';
import { draftSimilarity } from './similarity.ts';

const WORD_LIMIT = 90;
const SIMILARITY_LIMIT = 0.8;

const recoveryNotes = {
  steady: '自检未合格，改为围绕当前型号/报价澄清规格与包装。',
  push: '自检未合格，改为提议核对规格书与样品要求，再准备报价。',
};

const step = saying('sample', 'papers', 'certificate', 'discount');

/** Makes sure that both drafts can be used, say different things and have the layout that the user wants. */
export function finishDraftPair(
  { result, similarity }: DraftReview,
  preference: DraftPreference,
  evidence: DraftEvidence,
): DraftResult {
  const [steady, push] = result.drafts.map((draft) =>
    passesGate(draft, preference)
      ? draft
      : {
          ...draft,
          text: recoveryText(draft.tone, preference, evidence),
          note: recoveryNotes[draft.tone],
        },
  ) as [ReplyDraft, ReplyDraft];

  const tooSimilar = Math.max(similarity, draftSimilarity(steady.text, push.text)) > SIMILARITY_LIMIT;
  const distinctPush = tooSimilar
    ? {
        text: withProductAction(push.text, steady.text, preference, evidence),
        note: '两版相似，已在推进版追加产品资料中的具体动作，未再次调用模型。',
      }
    : push;

  const copy = localCopy(preference.language);
  const laidOut = ({ text, note }: Pick<ReplyDraft, 'text' | 'note'>, tone: ReplyDraft['tone']) => ({
    text: normalizedDraftLanguage(text, preference) || recoveryText(tone, preference, evidence),
    note,
  });
  return {
    ...result,
    missing:
      result.missing.length < 2 ? [...result.missing, copy.steady, copy.push].slice(0, 2) : result.missing,
    drafts: [
      { tone: 'steady', ...laidOut(steady, 'steady') },
      { tone: 'push', ...laidOut(distinctPush, 'push') },
    ],
  };
}

function passesGate({ tone, text }: ReplyDraft, preference: DraftPreference): boolean {
  const { customer, chinese } = draftLanguageParts(text, preference);
  const needsChinese = preference.bilingual && baseLanguage(preference.language) !== 'zh';
  return (
    hasSubstance(text) &&
    wordCount(text) <= WORD_LIMIT &&
    !/^[^\S\n]*(?:[-*•]|\d+[.)])\s/m.test(text) &&
    (tone !== 'push' || namesStep(text)) &&
    customer !== '' &&
    (!needsChinese || chinese !== '')
  );
}

/** A push draft says what comes next, or which price or time there is. */
function namesStep(text: string): boolean {
  return (
    step.test(text) ||
    namesDate(text) ||
    amountsIn(text).some(({ kind }) => kind === 'money' || kind === 'time')
  );
}

function hasSubstance(text: string): boolean {
  const said = trimmedSentences(text)
    .flatMap((sentence) => clausesOf(withoutThanks(sentence)).flat())
    .filter((clause) => !isConfirmation(clause.text))
    .map((clause) => clause.text)
    .join(' ');
  return (said.match(/[\p{L}\p{N}]/gu)?.length ?? 0) >= 12;
}

/** The push draft with a next step from the product's own data: the one that resembles the other draft least. */
function withProductAction(
  push: string,
  steady: string,
  preference: DraftPreference,
  evidence: DraftEvidence,
): string {
  const candidates = productActions(evidence, preference.language).map(({ chinese, english }) =>
    appended(push, actionText(chinese, english, preference)),
  );
  const scored = candidates.map((text) => ({ text, similarity: draftSimilarity(steady, text) }));
  return scored.reduce((best, next) => (next.similarity < best.similarity ? next : best)).text;
}

function actionText(chinese: string, english: string, preference: DraftPreference): string {
  switch (baseLanguage(preference.language)) {
    case 'zh':
      return chinese;
    case 'en':
      return bilingualText(english, chinese, preference);
    default:
      return bilingualText(localCopy(preference.language).push, localCopy('zh').push, preference);
  }
}

/** Gives up sentences from the end until all fits. */
function appended(text: string, action: string): string {
  const sentences = trimmedSentences(text);
  while (sentences.length > 0 && wordCount([...sentences, action].join('\n')) > WORD_LIMIT) sentences.pop();
  return [...sentences, action].join('\n');
}

interface ProductAction {
  chinese: string;
  english: string;
}

const withoutProduct: ProductAction = {
  chinese: '请先确认目标型号，我再核对样品与认证资料，可以吗？',
  english: 'Could you confirm the model so I can check sample requirements and certification documents next?',
};

function productActions(
  { products: [product] }: DraftEvidence,
  language: string,
): [ProductAction, ...ProductAction[]] {
  if (!product) return [withoutProduct];
  const { model, leadTime, certifications } = product;
  const actions: ProductAction[] = [];
  const [tier] = product.tierPrices;
  if (tier?.quantity && tier.unitPrice) {
    actions.push({
      chinese: `关于 ${model}，我们按 ${tier.quantity}、${tier.unitPrice} 这档核对目标数量，可以吗？`,
      english: `For ${model}, shall we check the ${tier.quantity} tier at ${tier.unitPrice} against your target quantity?`,
    });
  }
  if (leadTime) {
    actions.push({
      chinese: `${model} 的产品交期记录为 ${leadTime}，我们据此核对您的目标到货时间，可以吗？`,
      english: `${model} lists a lead time of ${leadTime}; shall we check your target arrival date against it?`,
    });
  }
  if (certifications) {
    actions.push({
      chinese: `下一步先核对 ${model} 的 ${certifications} 认证资料供您确认，可以吗？`,
      english: `Shall we next check the ${certifications} certification documents for ${model} for your review?`,
    });
  }
  const [first, ...others] = actions.filter(({ english }) => isReadable(english, language));
  if (first) return [first, ...others];
  if (!isReadable(model, language)) return [withoutProduct];
  return [
    {
      chinese: `下一步按 ${model} 的规格核对样品要求，可以吗？`,
      english: `Shall we next check sample requirements against the ${model} specification?`,
    },
  ];
}
