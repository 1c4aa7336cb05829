import { sentencesOf } from '../../../shared/sentences.ts';
import { saying } from '../commercial-claims/trade-words/patterns.ts';

/** What the review of a draft reads out of its words. */

// The machine's own language must not decide where a word ends.
const wordSegmenter = new Intl.Segmenter('en', { granularity: 'word' });

export const trimmedSentences = (text: string): string[] =>
  sentencesOf(text)
    .map((sentence) => sentence.trim())
    .filter(Boolean);

export function wordCount(text: string): number {
  return Array.from(wordSegmenter.segment(text)).filter(({ isWordLike }) => isWordLike).length;
}

const leadingThanks =
  /^(?:谢谢您的消息|感谢您的(?:消息|来信))[，,。.!！\s]*|^(?:thank you|thanks) for your message(?:,\s*\p{L}+(?:\s\p{L}+)?(?=[.!]))?[,.!\s]*/iu;

export function withoutThanks(sentence: string): string {
  return sentence.replace(leadingThanks, '').trim();
}

const confirmation = saying('asksFactory');

/** Whether the sentence only says that the factory will be asked. */
export function isConfirmation(sentence: string): boolean {
  return confirmation.test(sentence);
}
