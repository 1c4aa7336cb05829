import { englishWord, numbersIn } from '../../commercial-claims/amounts.ts';
import { commercialAssertionText } from '../../commercial-claims/clauses.ts';

// "The lowest price we can give is 5.5" names a price, though no currency. A number is one only where the sentence says so:
// "the price depends on the size, 20 or 30" tells of none.

/** What the customer hopes for is no offer. */
const price =
  '(?<!(?:target|expected)\\s+|目标)(?:(?<!\\p{L})(?:prices?|pricing|costs?|precios?|costos?|preços?|custos?|prix|coûts?|preise?|kosten|prezz[oi]|цен[аы]|стоимость|cuestan?|custam?|costa(?:no)?|kostet|coûte(?:nt)?|сто[ия]т)(?!\\p{L})|' +
  '价格|价钱|单价|报价|底价|售价|最低价|出厂价|优惠价|成本|进价|価格|가격|سعر)';
/** What is the lowest that somebody gives is a price as well. */
const lowest =
  `(?:${englishWord('(?:lowest|minimum|best|cheapest|least)\\s+(?:that\\s+)?(?:we|I)(?:\\s+(?:can|could|will|would|may))?\\s+(?:accept|give|offer|do|go|sell|quote)(?:\\s+(?:you|for|to|at))?')}|` +
  '最低(?:只|可以|可|能)*(?:给|做|卖|报)(?:到|您|你|价)*)';

const equals =
  '(?:(?<!\\p{L})(?:is|are|was|would\\s+be|will\\s+be|can\\s+be|es|son|é|è|são|est|ist|sind|это|queda|fica|beträgt|liegt|составляет)(?!\\p{L})|[:：=]|是|为|は|은|는|هو)';
const nearly =
  '(?:(?:only|just|about|around|approximately|at|from|under|down\\s+to|now|solo|só|nur|(?:de|en|em)(?!\\s+20\\d\\d(?!\\d))|di|bei|只要|只|大约|大概|约)\\s*)?';
/** No part of a date. */
const number = '(?<![\\p{Script=Latin}\\p{N}.,-])\\d+(?:[.,]\\d+)*(?![\\p{N}-]|[.,]\\d)';
/** Nor a number of something: what stands behind it only goes on with the deal. */
const amount =
  `(?<amount>${number})` +
  '(?=\\s*(?:$|[.,;:!?)，。；：！？）/\\n]|' +
  '(?:per|each|a|cada|por|la|par|al|pro|je|за|for|net|only|and|or|if|when|with|as|on|now|today|EXW|FCA|FAS|FOB|CFR|CIF|CPT|CIP|DAP|DPU|DDP)(?!\\p{L})|' +
  '[一每左可起如吗呢了]))';
/** A few words between the price and its number, unless another matter begins there. */
const between =
  '(?:(?!(?<!\\p{L})(?:need|know|whether|if|which|depends?|depende|dépend|dipende|hängt|зависит|list|order|quantity|size|voltage|weight)(?!\\p{L}))[^\\d\\n]){0,40}?';

const prices = [
  `${price}${between}${equals}\\s*${nearly}${amount}`,
  `${price}(?:\\s+(?:at|to|from|around|about|von|per\\s+\\p{L}+)(?=\\s)|(?:可以|可|能)?(?:做到|给到|到))?\\s*${amount}`,
  // "The price of 500" is that of a quantity.
  `${price}\\s+(?:of|de)\\s+(?=\\d+[.,]\\d)${amount}`,
  `${lowest}\\s*(?:${equals}\\s*)?${nearly}${amount}`,
  // Pieces come whole.
  `${englishWord('(?:we|I)\\s+(?:can|could|will|would)\\s+(?:do|give|accept|go)|best\\s+offer\\s+is|how\\s+about')}(?:\\s+(?:you|it|for|at|as|low|down|to))*\\s+(?=\\d+[.,]\\d)${amount}`,
  `(?:每[件个台套只米]|给[您你](?:做到|报|算)?)\\s*(?=\\d+[.,]\\d)${amount}`,
  `${number}\\s*${equals}\\s*(?:(?:our|the|my|your|我们的?|您的?)\\s*)?(?:\\p{L}+\\s+){0,2}${price}`,
].map((pattern) => new RegExp(pattern, 'iu'));

const minimum = new RegExp(
  `(?:${englishWord('minimum|min')}|最低|最少)\\.?\\s*(?:${equals}\\s*)?${nearly}${amount}`,
  'giu',
);

/**
 * Whether the text names a price without its currency, or a minimum that none of the facts tells: it could be one of either, a
 * quantity or a price.
 */
export function claimsBareAmount(reply: string, facts: string): boolean {
  const text = commercialAssertionText(reply);
  const said = text.replace(/[a-z][a-z-]*\d[a-z\d-]*/gi, 'it');
  if (prices.some((pattern) => pattern.test(said))) return true;
  const known = new Set(numbersIn(facts));
  return Array.from(said.matchAll(minimum)).some(({ groups }) =>
    numbersIn(groups?.amount ?? '').some((number) => !known.has(number)),
  );
}
