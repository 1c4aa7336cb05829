import type { Product } from '../../../shared/products/product.ts';
import type { WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { literal, modelOccurrence } from '../../../shared/text.ts';
import type { WorkbenchRepository } from '../../db/settings/workbench-repository.ts';
import { identityRedactor } from './identity-redactor.ts';
import { receptionSafeText } from './text-safety.ts';

/** In place of a number or an address. It tells a model what was there, and no reply may hold it. */
export const HIDDEN_CONTACT = '[联系方式]';

/** What the owner wants no customer to hear, and no model to read. */
export interface RedLines {
  /** For the model, as the owner wrote them. */
  prohibited: string[];
  /** The one that a text says all the same. */
  crossedBy: (text: string) => string | undefined;
  /** Takes out all that tells how to reach somebody, if the owner wants that. */
  hideContacts: (text: string) => string;
}

interface Chat {
  /** What both sides have written. */
  said: string;
  phone?: string | null | undefined;
}

export async function readRedLines(
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'listProducts'>,
  owner: string,
  chat: Chat,
): Promise<RedLines> {
  const { privacy } = await workbench.getSettings(owner);
  return redLinesOf(privacy, await workbench.listProducts(owner), chat);
}

/** Those of a product hold where it is named: by the text itself or, if that names none, by the chat. */
export function redLinesOf(
  { prohibited, excludeContactDetails }: WorkbenchSettings['privacy'],
  products: readonly Pick<Product, 'model' | 'name' | 'prohibited'>[],
  { said, phone }: Chat,
): RedLines {
  // Most owners forbid nothing of single products, and some have thousands.
  const known = products.some((product) => product.prohibited.length > 0) ? products : [];
  const namedIn = (text: string) => {
    const searched = text.toLowerCase();
    const holds = (name: string) => name.trim() !== '' && searched.includes(name.toLowerCase());
    // "Kettles" names the kettle, but "A100-B" isn't the A100.
    return known.filter(({ model, name }) => holds(name) || (holds(model) && modelOccurrence(text, model)));
  };
  const discussed = namedIn(said);
  return {
    prohibited: [
      ...prohibited.filter(isTold),
      ...discussed.flatMap((product) =>
        product.prohibited.filter(isTold).map((line) => `${product.model}：${line}`),
      ),
    ],
    crossedBy(text) {
      const named = namedIn(text);
      const meant = named.length > 0 ? named : discussed;
      const lines = [HIDDEN_CONTACT, ...prohibited, ...meant.flatMap((product) => product.prohibited)];
      return lines.find((line) => says(text, line));
    },
    hideContacts: excludeContactDetails ? identityRedactor([phone], 'parts', HIDDEN_CONTACT) : (text) => text,
  };
}

/** "不报底价" gives nothing away, but "底价 4.44" does. */
const isTold = (line: string) => !/\d/.test(line) || receptionSafeText(line) !== '';

/** Other scripts write words without blanks, or join something to them. */
const letter = '[\\p{Script=Latin}\\p{Script=Cyrillic}\\p{Script=Greek}\\p{Nd}]';
const edge = `(?:(?<!${letter})|(?!${letter}))`;

/** Whether a text has the phrase in whole words: "free" isn't in "freeze". */
function says(text: string, phrase: string): boolean {
  const words = literal(phrase.trim()).replace(/\s+/g, '\\s+');
  return words !== '' && new RegExp(edge + words + edge, 'iu').test(text);
}
