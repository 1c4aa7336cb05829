import { wholeWord } from '../text.ts';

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

/** A quick guess from the script and a few words of the trade; "en" when nothing speaks against it. */
export function detectLanguage(text: string): string {
  const normalized = text.normalize('NFC');
  const script = scripts.find(([, letters]) => letters.test(normalized));
  if (script) return script[0];
  if (/olá/iu.test(normalized)) return 'pt';
  const known = tradeWords.find(([, words]) => words.some((word) => wholeWord(normalized, word)));
  return known?.[0] ?? (sharedLetters.test(normalized) ? 'vi' : 'en');
}
