import { detectLanguage } from '../../../shared/translation/detect-language.ts';
import { type AnswerLanguage, answerLanguage } from '../../../shared/translation/languages.ts';
import { bindStores } from '../../db/bind-stores.ts';
import type { Database } from '../../db/engine/database.ts';
import { type CustomerText, customerWords } from '../../db/translation/customer-words.ts';
import { writtenLanguage } from './written-language.ts';

/** Nothing while neither the user nor the customer has told it. */
export type CustomerLanguage = (owner: string, conversationId: string) => Promise<AnswerLanguage | undefined>;

/** In which language the customer of a chat is answered: what the user has chosen there, else what the customer writes. */
export function customerLanguageOf(database: Database): CustomerLanguage {
  const { chosenLanguage, newestCustomerTexts } = bindStores(database, customerWords);
  return async (owner, conversationId) => {
    const chosen = answerLanguage(await chosenLanguage(owner, conversationId));
    if (chosen) return chosen;
    const texts = await newestCustomerTexts(owner, conversationId);
    return toldLanguage(texts[0]) ?? writtenLanguage(texts.map(({ text }) => text));
  };
}

/** What is stored where it isn't our own quick guess, whose "en" and "vi" may mean any language. */
function toldLanguage({ text, sourceLanguage }: Partial<CustomerText> = {}): AnswerLanguage | undefined {
  const isGuess = !sourceLanguage || ['en', 'vi', detectLanguage(text ?? '')].includes(sourceLanguage);
  return isGuess ? undefined : answerLanguage(sourceLanguage);
}
