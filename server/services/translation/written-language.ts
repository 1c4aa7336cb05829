import { cutText, wholeWord } from '../../../shared/text.ts';
import { languageOfScript, languageOfWords } from '../../../shared/translation/detect-language.ts';
import { type AnswerLanguage, answerLanguage } from '../../../shared/translation/languages.ts';

/** The others are known by their letters. */
const latinLanguages = ['en', 'es', 'pt', 'fr', 'de', 'it', 'tr', 'vi'];
/** Nobody is answered in these; without them an Indonesian would count as a Turk. */
const otherLanguages = ['id', 'nl', 'pl', 'ro'];

/** Persian, Urdu and Ukrainian share their letters with Arabic and Russian, but for these. */
const lettersOfOthers = /[\u06a9\u06ccіїєґ]/iu;

/** Customers of several languages write these words, and addresses, links, models and amounts. */
const everybodysWords =
  /\S*(?:@|:\/\/|www\.|\d)\S*|(?<!\p{L})(?:hi|hello|hey|ok|okay|pls|moq|oem|pcs|fob|cif|exw|ddp|dap|po|pi|usd|eur|dhl|ups|whatsapp|e-?mail|catalog|invoice|price|samples?|logo|pedido|你好|您好|谢谢)(?!\p{L})/giu;

/** The library knows little of texts of two or three words. */
const everydayWords = Object.entries({
  en: 'the you your please thanks is and we want good with send call need order discount friend quote interested',
  es: 'y el los sí buenos buenas necesito tienen tiene',
  pt: 'bom boa sim oi obrigada não uma qual',
  fr: 'et je vous combien salut svp',
  de: 'und ich guten bitte ist alles kostet',
  it: 'grazie ciao buongiorno bene sono',
  tr: 'merhaba selam tamam var bir kadar',
  vi: 'khong nhieu muon mua',
}).map(([language, words]) => ({ language, words: words.split(' ') }));

/** Only a text that no other language could have is so sure. */
const SURE = 0.5;
const CLEAR = { accuracy: 0.1, lead: 1.5 };
const MOST_READ = 400;
const LETTERS_OF_A_SENTENCE = 30;
/** One letter of Chinese or Arabic says more than one that half the world writes. */
const WEIGHT_OF_OTHER_LETTERS = 3;
/** Everybody writes a little English, and quotes it. */
const WEIGHT_OF_ENGLISH = 0.5;

/**
 * What a customer who wrote these texts reads, the newest first; nothing when they leave it open. Each counts half as much as
 * the next one, and a word or two less than a sentence: "merci" or a quoted name doesn't outweigh what was said before.
 */
export async function writtenLanguage(texts: readonly string[]): Promise<AnswerLanguage | undefined> {
  // It is large, and a server starts without it.
  const { detectAll } = await import('tinyld');
  const votes = new Map<string, number>();
  let share = 1;
  for (const text of texts) {
    const { language, weight } = heard(text, detectAll);
    if (!language) continue;
    votes.set(language, (votes.get(language) ?? 0) + weight * share);
    share /= 2;
  }
  const [most] = [...votes].sort(([, one], [, other]) => other - one);
  return answerLanguage(most?.[0] ?? null);
}

type DetectAll = typeof import('tinyld').detectAll;

function heard(text: string, detectAll: DetectAll): { language?: string | undefined; weight: number } {
  const own = cutText(text, MOST_READ).normalize('NFC').replace(everybodysWords, ' ');
  const withoutLatin = own.replace(/\p{Script=Latin}/gu, '');
  const latin = own.length - withoutLatin.length;
  const others = (withoutLatin.match(/\p{L}/gu)?.length ?? 0) * WEIGHT_OF_OTHER_LETTERS;
  if (others > 0 && others >= latin) {
    const isOther = lettersOfOthers.test(withoutLatin);
    return { language: isOther ? 'other' : languageOfScript(withoutLatin), weight: sizeOf(others) };
  }
  const { language, accuracy } = latinLanguage(own, detectAll);
  return { language, weight: sizeOf(latin) * accuracy * (language === 'en' ? WEIGHT_OF_ENGLISH : 1) };
}

const sizeOf = (letters: number) => Math.min(1, letters / LETTERS_OF_A_SENTENCE);

function latinLanguage(text: string, detectAll: DetectAll): { language?: string; accuracy: number } {
  const guesses = detectAll(text, { only: [...latinLanguages, ...otherLanguages] });
  const [sure] = guesses;
  if (sure && sure.accuracy >= SURE) return { language: sure.lang, accuracy: sure.accuracy };
  const isWritten = ({ words }: { words: string[] }) => words.some((word) => wholeWord(text, word));
  const known = languageOfWords(text) ?? everydayWords.find(isWritten)?.language;
  if (known) return { language: known, accuracy: 1 };
  const [best, second] = guesses.filter(({ lang }) => latinLanguages.includes(lang));
  const isClear =
    best &&
    best.accuracy >= Math.max(CLEAR.accuracy, CLEAR.lead * (second?.accuracy ?? 0)) &&
    /\p{L}{4}/u.test(text);
  return isClear ? { language: best.lang, accuracy: best.accuracy } : { accuracy: 0 };
}
