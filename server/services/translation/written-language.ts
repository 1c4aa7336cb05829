import { cutText, wholeWord } from '../../../shared/text.ts';
import { languageOfScript, languageOfWords } from '../../../shared/translation/detect-language.ts';
import { type AnswerLanguage, answerLanguage } from '../../../shared/translation/languages.ts';

/** The others are known by their letters. */
const latinLanguages = ['en', 'es', 'pt', 'fr', 'de', 'it', 'tr', 'vi'];

/** Customers of several languages write these words, and addresses, links, models and amounts. */
const everybodysWords =
  /\S*(?:@|:\/\/|www\.|\d)\S*|(?<!\p{L})(?:hi|hello|hey|ok|okay|pls|moq|oem|pcs|fob|cif|exw|ddp|dap|po|pi|usd|eur|dhl|ups|whatsapp|e-?mail|catalog|invoice|price|samples?|logo|pedido)(?!\p{L})/giu;

/** The library knows little of English texts of two or three words. */
const englishWords = 'the you your please thanks send call need order discount friend quote'.split(' ');

/** Only a text that no other language could have is so sure. */
const SURE = 0.5;
const CLEAR = 0.1;
const MOST_READ = 400;

/**
 * What a customer who wrote these texts reads, the newest first: the language of the newest that tells one. "ok" or a name
 * doesn't, and of texts that leave it open all together are asked.
 */
export async function writtenLanguage(texts: readonly string[]): Promise<AnswerLanguage | undefined> {
  // It is large, and a server starts without it.
  const { detectAll } = await import('tinyld');
  const guess = (text: string) => {
    const [best, second] = detectAll(text, { only: latinLanguages });
    const lead = best ? best.accuracy / (second?.accuracy || best.accuracy / 2) : 0;
    return { language: best?.lang, accuracy: best?.accuracy ?? 0, lead };
  };
  const own = texts.map((text) => cutText(text, MOST_READ).replace(everybodysWords, ' '));
  for (const text of own) {
    const { language, accuracy, lead } = guess(text);
    const told =
      languageOfScript(text) ??
      (accuracy >= SURE ? language : undefined) ??
      languageOfWords(text) ??
      (englishWords.some((word) => wholeWord(text, word)) ? 'en' : undefined) ??
      (accuracy >= CLEAR && lead >= 2 ? language : undefined);
    if (told) return answerLanguage(told);
  }
  return answerLanguage(guess(own.join('\n')).language ?? null);
}
