import { literal } from '../../../../shared/text.ts';
import type { Message } from '../../../../shared/types.ts';
import { englishWord } from '../../commercial-claims/trade-words/patterns.ts';

/** Which product a customer means, by its model or by its place in the last list that they saw. */

interface NamedProduct {
  id: string;
  model: string;
}

type SaidMessage = Pick<Message, 'direction' | 'body'>;

/** The products that the text names, with the place where each is named first. The A100 is no A1. */
function namedProducts<Product extends NamedProduct>(
  products: readonly Product[],
  text: string,
): { product: Product; at: number }[] {
  const places = products.map(({ model }) =>
    Array.from(text.matchAll(new RegExp(literal(model), 'giu')), ({ index }) => ({
      start: index,
      end: index + model.length,
    })),
  );
  const all = places.flat();
  return products.flatMap((product, index) => {
    const own = places[index]?.find(
      ({ start, end }) =>
        !all.some(
          (other) => other.start <= start && end <= other.end && other.end - other.start > end - start,
        ),
    );
    return own ? [{ product, at: own.start }] : [];
  });
}

/** The products of the last list that the customer was shown, in its order. */
export function receptionProductOrder(
  products: readonly NamedProduct[],
  messages: readonly SaidMessage[],
  previous: readonly string[] = [],
): string[] {
  for (const { body } of messages.filter(({ direction }) => direction === 'outbound').reverse()) {
    const named = namedProducts(products, body);
    if (named.length >= 2) return named.sort((a, b) => a.at - b.at).map(({ product }) => product.id);
  }
  return previous.filter((id) => products.some((product) => product.id === id));
}

const refused = `不要|不是|不选|不想要|${englishWord('not|except')}`;
const refusedModel = new RegExp(`(?:${refused}|${englishWord('instead\\s+of')})\\s*$`, 'iu');
const refusedPlace = new RegExp(`(?:${refused})\\s*(?:the\\s*)?$`, 'iu');

const chinesePlaces = '一二三四五六七八九十';
const englishPlaces = ['first|1st', 'second|2nd', 'third|3rd', 'fourth|4th', 'fifth|5th'];
const ordinal = new RegExp(
  `第\\s*(?<chinese>[${chinesePlaces}1-9])\\s*[款个种]|` +
    `(?<english>${englishWord(englishPlaces.join('|'))})`,
  'giu',
);

/** Nothing where the text leaves it open. */
export function receptionSelectedProduct(
  products: readonly NamedProduct[],
  order: readonly string[],
  text: string,
  previous?: string,
): string | undefined {
  const wanted = namedProducts(products, text).filter(
    ({ at }) => !refusedModel.test(text.slice(Math.max(0, at - 16), at)),
  );
  if (wanted.length === 1) return wanted[0]?.product.id;
  const places = [...text.matchAll(ordinal)].filter(
    ({ index }) => !refusedPlace.test(text.slice(Math.max(0, index - 14), index)),
  );
  if (places.length > 1) return undefined;
  if (places[0]) return order[placeOf(places[0].groups) - 1];
  return products.some(({ id }) => id === previous) ? previous : undefined;
}

function placeOf({ chinese = '', english = '' }: Record<string, string> = {}): number {
  if (chinese) return chinesePlaces.indexOf(chinese) + 1 || Number(chinese);
  return englishPlaces.findIndex((words) => words.split('|').includes(english.toLowerCase())) + 1;
}

/** What the customer's last words are about; without a hint, what they chose before. */
export function referencedProduct(
  products: readonly NamedProduct[],
  order: readonly string[],
  messages: readonly SaidMessage[],
  chosenBefore?: string,
): string | undefined {
  const said = messages.filter(({ direction }) => direction === 'inbound').slice(-3);
  for (const { body } of said.reverse()) {
    const found = receptionSelectedProduct(products, order, body);
    if (found) return found;
    // Two models, or one that they don't want: whatever they chose before no longer counts.
    if (namedProducts(products, body).length > 0) return undefined;
  }
  return products.some(({ id }) => id === chosenBefore) ? chosenBefore : undefined;
}
