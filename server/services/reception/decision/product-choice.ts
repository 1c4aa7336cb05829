import type { Product } from '../../../../shared/products/product.ts';
import { cutText } from '../../../../shared/text.ts';
import type { Message } from '../../../../shared/types.ts';
import { receptionSafeText as safe } from '../../ai-models/text-safety.ts';
import { isStopTerm, tokenize } from '../../training/text-match.ts';

const MOST_PRODUCTS = 20;
/** It is kept with each reply. */
const MOST_TRANSLATED = 1000;

interface Talk {
  /** Where a product may be named by its model. */
  text: string;
  /** Where it may be named in other words, in any language. */
  words: string;
}

/** What is sold now: first what the conversation names by its model. Of too many, what it speaks of comes before the rest. */
export function relevantProducts(products: readonly Product[], { text, words }: Talk): Product[] {
  const said = text.toLowerCase();
  const sold = products.filter(({ status, model }) => status === 'active' && safe(model).trim() !== '');
  const closeness = sold.length > MOST_PRODUCTS ? closenessTo(words, sold) : () => 0;
  return sold
    .map((product) => ({
      product,
      rank: said.includes(product.model.toLowerCase()) ? Number.POSITIVE_INFINITY : closeness(product),
    }))
    .sort(
      (a, b) =>
        (a.rank === b.rank ? 0 : b.rank - a.rank) || byModel.compare(a.product.model, b.product.model),
    )
    .slice(0, MOST_PRODUCTS)
    .map(({ product }) => product);
}

const byModel = new Intl.Collator('en', { numeric: true });

/** How many words a product's name shares with the text. One that few products have says more than "steel". */
function closenessTo(text: string, products: readonly Product[]): (product: Product) => number {
  const asked = new Set(wordsOf(text));
  const shared = new Map(
    products.map((product) => {
      const words = wordsOf(`${product.name} ${product.category}`);
      return [product, words.filter((word) => asked.has(word))];
    }),
  );
  const spread = new Map<string, number>();
  for (const word of [...shared.values()].flat()) spread.set(word, (spread.get(word) ?? 0) + 1);
  return (product) => (shared.get(product) ?? []).reduce((sum, word) => sum + 1 / (spread.get(word) ?? 1), 0);
}

/** "Kettles" is "kettle", and "batteries" is "battery". */
const wordsOf = (text: string) => [
  ...new Set(
    tokenize(text)
      .filter((word) => !isStopTerm(word))
      .map((word) =>
        word
          .replace(/(?<=[^s])s$/, '')
          .replace(/e$/, '')
          .replace(/y$/, 'i'),
      ),
  ),
];

/** What the customer says, in the languages that it was translated into; the newest first. */
export function translatedWords(messages: readonly Pick<Message, 'direction' | 'translations'>[]): string {
  const texts = messages
    .filter(({ direction }) => direction === 'inbound')
    .flatMap(({ translations }) => translations.map(({ translatedText }) => translatedText ?? ''));
  return cutText(texts.reverse().join(' ').trim(), MOST_TRANSLATED);
}
