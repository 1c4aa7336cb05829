import { cutText } from '../../../shared/text.ts';
import {
  languageOfScript,
  languageOfWords,
  otherWords,
} from '../../../shared/translation/detect-language.ts';
import { type AnswerLanguage, answerLanguage } from '../../../shared/translation/languages.ts';

/** Persians, Ukrainians, Serbs and Mongolians write with the letters of Arabic or Russian, but for these. */
const lettersOfOthers = /[\u06a9\u06cc]|(?![а-яё])\p{Script=Cyrillic}/iu;

/**
 * Customers of several languages write these words, and addresses, links, models and amounts. Where words run on without a
 * blank, an amount stands among them. Indians end with "hai", which is "two" in Vietnam and "you have" in Italy.
 */
const everybodysWords =
  /(?:https?:\/\/|www\.)\S*|[^\s\p{Lo}]*[@\d][^\s\p{Lo}]*|(?<!\p{L})(?:hi|hello|hey|im|ok|okay|pls|price|hai(?=[^\p{L}\n]*$|\s+(?:kya|koi|ka|ki|bhai|sir|to|aur)(?!\p{L}))|你好|您好|谢谢)(?!\p{L})/gimu;

/** Names and towns: lines of nothing but words with a capital, and such words within a line. */
const names = /^(?:\P{L}*\p{Lu}\p{Ll}+)+\P{L}*$|(?<=\S[^\S\n]+)(?<!\p{L})\p{Lu}\p{Ll}+(?!\p{L})/gmu;

/**
 * Whoever speaks Chinese says one of these. Others copy "你好", and the names of goods, firms and places, which hardly have any:
 * "迷你" is mini, "给水泵" a feed pump, "高要" a town.
 */
const spokenChinese = new RegExp(
  [
    '[我吗嗎么麼没沒怎冇係了是这這就很嗯唔啲呀谁誰]|(?<!迷)你(?!好)|哪(?!吒)|还(?!原)|[给給](?![水料袋])|呢[个個]|吧(?!\\p{L})',
    '(?<![联聯理])想|(?<![高主重])要(?!求)|[请請][问問]|多[少久]|一[下个個样樣]|不[能对對行错錯]|[快早宜]点|[过過][来來]',
    '收到|确认|好的|可以|安排|辛苦|麻[烦煩]|[尽盡]快|[今明昨]天|下周',
  ].join('|'),
  'u',
);

/** Who quotes a supplier asks about it in their own language. */
const otherQuestion = /^\P{L}*\p{Script=Latin}.{8,}\p{Script=Latin}\P{L}*\?/su;

/** The Chinese write English words, too, but no letters of a third script. */
const thirdScript = /[^\P{L}\p{Script=Han}\p{Script=Latin}]/u;

const MOST_READ = 400;
/** Two or three words could be of any language; what was said long ago tells less of today. */
const ENOUGH_LETTERS = 60;
/** How far the likeliest language is ahead of the next. */
const CLEAR_LEAD = 0.03;
/** One letter of Chinese or Arabic says more than one that half the world writes. */
const WEIGHT_OF_OTHER_LETTERS = 3;

/**
 * What a customer who wrote these texts reads, the newest first; nothing when they leave it open. Then they are answered in
 * English: a wrong third language is far worse than that.
 */
export async function writtenLanguage(texts: readonly string[]): Promise<AnswerLanguage | undefined> {
  const read = texts.map((text) => cutText(text, MOST_READ).normalize('NFC'));
  if (isSpeakingChinese(newest(read))) return 'zh-CN';
  const text = newest(withoutCopies(read)).map(tellingWords).join('\n');
  const otherLetters = text.replace(/\p{Script=Latin}/gu, '');
  const weight = lettersIn(otherLetters) * WEIGHT_OF_OTHER_LETTERS;
  if (weight > 0 && weight >= text.length - otherLetters.length) {
    return lettersOfOthers.test(otherLetters)
      ? undefined
      : answerLanguage(languageOfScript(otherLetters) ?? null);
  }
  return answerLanguage((await clearLanguage(text)) ?? languageOfWords(text) ?? null);
}

function newest(texts: string[]): string[] {
  let letters = 0;
  return texts.filter((text) => {
    const isNew = letters < ENOUGH_LETTERS;
    letters += lettersIn(tellingWords(text));
    return isNew;
  });
}

/** The Chinese write "thank you", too, but not in most of their messages. */
function isSpeakingChinese(texts: string[]): boolean {
  if (texts.some((text) => thirdScript.test(text))) return false;
  const asked = texts.findIndex((text) => otherQuestion.test(tellingWords(text)));
  const chinese = texts
    .slice(0, asked < 0 ? undefined : asked)
    .filter((text) => spokenChinese.test(text) && hanIn(text) > otherWordsIn(text).length);
  const others = texts.filter((text) => !chinese.includes(text) && isOther(text));
  return chinese.length > 0 && chinese.length >= others.length;
}

/** Chinese that nobody speaks is copied, unless most of the messages are nothing else. */
function withoutCopies(texts: string[]): string[] {
  const others = texts.filter(isOther);
  const chinese = texts.filter((text) => !isOther(text) && hanIn(tellingWords(text)) > 0);
  return others.length < chinese.length ? texts : texts.map((text) => text.replace(/\p{Script=Han}/gu, ' '));
}

const otherWordsIn = (text: string) => text.match(otherWords) ?? [];

const isOther = (text: string) => otherWordsIn(text).some((word) => lettersIn(word) > 2);

const hanIn = (text: string) => text.match(/\p{Script=Han}/gu)?.length ?? 0;

const tellingWords = (text: string) => text.replace(everybodysWords, ' ');

const lettersIn = (text: string) => text.match(/\p{L}/gu)?.length ?? 0;

async function clearLanguage(text: string): Promise<string | undefined> {
  // It is large, and a server starts without it.
  const { eld } = await import('eld/small');
  const guess = eld.detect(text);
  const [best = 0, second = 0] = Object.values(guess.getScores());
  const isClear = guess.isReliable() && best - second >= CLEAR_LEAD;
  // Somebody from Buenos Aires may well write English.
  const isOfWords = isClear && eld.detect(text.replace(names, ' ')).language === guess.language;
  return isOfWords ? guess.language : undefined;
}
