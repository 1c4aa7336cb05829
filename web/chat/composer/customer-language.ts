import { type AnswerLanguage, answerLanguage } from '../../../shared/translation/languages.ts';
import type { Message } from '../../../shared/types.ts';

/** What the customer last wrote in, of the languages that can be answered in. */
export function customerLanguage(messages: readonly Message[]): AnswerLanguage | undefined {
  const last = messages.findLast(
    ({ direction, messageType, sourceLanguage }) =>
      direction === 'inbound' && messageType === 'text' && answerLanguage(sourceLanguage),
  );
  return last && answerLanguage(last.sourceLanguage);
}
