import type { TrainingLibraryEntry } from '../../db/training/training-library.ts';
import { modelTokens } from '../commercial-claims/amounts.ts';
import { ungroundedTextClaim } from '../commercial-claims/text-source-check.ts';
import { containsPhrase } from '../training/text-match.ts';
import type { ReplyTask } from './reply-task.ts';

interface GuardrailVerdict {
  blocked: boolean;
  reason: string;
}

/**
 * The gate of every reply. It stops what a machine can decide: business claims without evidence, and phrases that the
 * owner forbids. The other rules are told to the model and left to the reader.
 */
export function applyGuardrails(
  reply: string,
  task: Pick<ReplyTask, 'candidate' | 'library' | 'profile' | 'redLines'>,
): GuardrailVerdict {
  const prohibited = task.redLines.crossedBy(reply);
  if (prohibited) return { blocked: true, reason: `回复含禁答项「${prohibited}」` };
  if (ungroundedTextClaim(reply, sourcedText(task), task.candidate.inboundBody)) {
    const reason = '可能触碰护栏：商业价格或承诺无法匹配同一产品、币种、数量或交期的有效依据，请人工确认';
    return { blocked: true, reason };
  }
  const phrase = task.library?.forbiddenPhrases.find((forbidden) => containsPhrase(reply, forbidden));
  if (phrase) return { blocked: true, reason: `回复含训练库禁用语「${phrase}」` };
  return { blocked: false, reason: '' };
}

/** The owner's rules, and the policies that the library has for this message. */
export function mergedGuardrails({ settings, library }: Pick<ReplyTask, 'settings' | 'library'>): string[] {
  return [...new Set([...settings.guardrails, ...(library?.policies ?? []).map(labelledAnswer)])];
}

export const labelledAnswer = ({ question, answer }: TrainingLibraryEntry) =>
  question ? `${question}：${answer}` : answer;

/** What we have said before, and may say again. What a customer wrote authorizes nothing. */
function sourcedText({ library, profile }: Pick<ReplyTask, 'library' | 'profile'>): string {
  const { hits = [], snippets = [], policies = [] } = library ?? {};
  const entries = [...hits.map(({ entry }) => entry), ...snippets, ...policies];
  const replies = profile?.examples.map(({ reply }) => reply) ?? [];
  // "USD 4 each" is the price of the product that was asked for.
  const answers = entries.flatMap(({ question, answer }) => [
    answer,
    [...modelTokens(question), answer].join(' '),
  ]);
  return [...answers, ...replies].join('\n');
}
