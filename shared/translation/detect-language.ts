import { ownWords } from '../messages/own-words.ts';
import { wholeWord } from '../text.ts';
import type { Message } from '../types.ts';

/** The first script found in the text decides. Kana stands before Han, since Japanese mixes both. */
const scripts: [language: string, letters: RegExp][] = [
  ['ja', /[\u3040-\u30ff]/],
  ['ko', /[\uac00-\ud7af\u1100-\u11ff\u3130-\u318f]/],
  ['ar', /[\u0600-\u06ff]/],
  ['th', /[\u0e00-\u0e7f]/],
  ['zh', /[\u4e00-\u9fff]/],
  ['ru', /\p{Script=Cyrillic}/u],
  ['vi', /[ăđơư\u1ea0-\u1ef9]/iu],
];

/** Vietnamese, unless a word tells that it is Portuguese or French, which write them too. */
const sharedLetters = /[âêô]/iu;

const tradeWords: [language: string, words: string[]][] = [
  ['pt', ['obrigado', 'preço', 'amostras', 'você', 'vocês', 'preciso']],
  ['de', ['hallo', 'danke', 'preis', 'bestellung', 'lieferung', 'benötigen']],
  ['es', ['hola', 'gracias', 'pedido', 'precio', 'muestras', 'necesitamos', 'cuál', 'pueden', 'podrían']],
  ['fr', ['bonjour', 'merci', 'prix', 'commande', 'échantillon']],
];

/** What the letters alone tell of a normalized text. */
export function languageOfScript(text: string): string | undefined {
  return scripts.find(([, letters]) => letters.test(text))?.[0];
}

/** What a few words of the trade tell of a normalized text. */
export function languageOfWords(text: string): string | undefined {
  if (/olá/iu.test(text)) return 'pt';
  return tradeWords.find(([, words]) => words.some((word) => wholeWord(text, word)))?.[0];
}

/** A quick guess; "en" when nothing speaks against it. The server asks more before it says how to answer a customer. */
export function detectLanguage(text: string): string {
  const read = text.normalize('NFC');
  return languageOfScript(read) ?? languageOfWords(read) ?? (sharedLetters.test(read) ? 'vi' : 'en');
}

/**
 * Words of other languages, as buyers write them around Chinese that they copy. Links, models, names and terms such as "FOB"
 * are none, since the Chinese write them too; only the first letter of a text may be a capital.
 */
export const otherWords = /(?<!\S)(?:^[¿¡]?[A-Z])?[^\P{Alpha}A-Z\u4e00-\u9fff]+\p{P}*(?!\S)/gu;

/** What a text is translated from. For who reads Chinese, one that has more of other words than of Chinese isn't Chinese. */
export function sourceLanguageFor(targetLanguage: string, text: string): string {
  const others = text.replace(/[\u4e00-\u9fff]/g, '');
  const isOther = targetLanguage.startsWith('zh') && text.replace(otherWords, '').length < others.length;
  return detectLanguage(isOther ? others : text);
}

/** What is stored with a message. */
export function languageOfMessage(message: Pick<Message, 'messageType' | 'body'>): string | null {
  const words = ownWords(message);
  return words ? detectLanguage(words) : null;
}
