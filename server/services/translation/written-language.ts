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
 * Whoever speaks Chinese says one of these. Others copy "你好", and the names of goods and addresses: "迷你" is mini, and the
 * notes of a warehouse say "请" without asking.
 */
const spokenWords = [
  '[我们們吗嗎么麼没沒怎冇係给給]|(?<!毛)呢(?![子料绒])|吧(?![椅台凳])|哪(?!吒)|(?<!迷)你(?!好)|先(?!生)|[想要](?!求)',
  '[请請][问問]|多[少久]|一[下个個]|需要|收到|确认|好的|安排|辛苦|[今明昨]天|下周',
].join('|');
const hanAndLatin = String.raw`[\p{Script=Han}\p{Script=Latin}\P{L}]*`;
const spokenChinese = new RegExp(`^${hanAndLatin}(?:${spokenWords})${hanAndLatin}$`, 'u');

/** Who copies Chinese into a sentence begins or ends it in their own language: "把 invoice 发过来" was written by a Chinese. */
const chineseSentence = new RegExp(`^\\P{L}*\\p{Script=Han}${hanAndLatin}\\p{Script=Han}\\P{L}*$`, 'u');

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
  const text = newestWords(texts);
  const otherLetters = text.replace(/\p{Script=Latin}/gu, '');
  const weight = lettersIn(otherLetters) * WEIGHT_OF_OTHER_LETTERS;
  if (weight > 0 && weight >= text.length - otherLetters.length) {
    return lettersOfOthers.test(otherLetters)
      ? undefined
      : answerLanguage(languageOfScript(otherLetters) ?? null);
  }
  return answerLanguage((await clearLanguage(text)) ?? languageOfWords(text) ?? null);
}

function newestWords(texts: readonly string[]): string {
  const read = texts.map((text) => cutText(text, MOST_READ).normalize('NFC'));
  const others = read.filter(
    (text) => !chineseSentence.test(text) && text.match(otherWords)?.some((word) => lettersIn(word) > 2),
  );
  const chinese = read.filter((text) => !others.includes(text) && /\p{Script=Han}/u.test(tellingWords(text)));
  // The Chinese write "thanks", too, but not in most of their messages.
  const isCopied = others.length >= chinese.length && !read.some((text) => spokenChinese.test(text));
  let words = '';
  for (const text of read) {
    if (lettersIn(words) >= ENOUGH_LETTERS) break;
    words += `${tellingWords(isCopied ? text.replace(/\p{Script=Han}/gu, ' ') : text)}\n`;
  }
  return words;
}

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
