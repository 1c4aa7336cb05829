import { portKey } from '../pricing/lane-rates.ts';
import { provinces } from '../pricing/sources/region.ts';

/** Names that whole provinces share, and words that say what a name is. */
const wideNames = new RegExp(
  `中国|(?:${provinces.flatMap(([, names]) => names).join('|')})(?:省|自治区)?|` +
    '\\b(?:P\\.? ?R\\.? ?China|China|PRC|Port|City|Province|Anhui|Fujian|Guangdong|Guangxi|Hebei|Henan|Hubei|Hunan|' +
    'Jiangsu|Jiangxi|Liaoning|Shandong|Sichuan|Zhejiang)\\b',
  'giu',
);
const oneTown =
  /^(?:[\p{Script=Latin}'’]+|(?!.*[厂店铺坊])(?:\p{Script=Han}{2,3}港?|(?:\p{Script=Han}{1,4}[市区县镇]\s?)+))?$/u;

/**
 * Whether a place of delivery tells customers who supplies the goods: a product comes from there, and it is neither the
 * owner's own place nor just a town or port.
 */
export function leadsToSupplier(
  place: string,
  { origins, ownPlaces }: { origins: readonly string[]; ownPlaces: readonly string[] },
): boolean {
  const isNamed = (address: string) => portKey(address) === portKey(place);
  const name = place
    .replace(wideNames, ' ')
    .replace(/[\s,，]+/g, ' ')
    .trim();
  return origins.some(isNamed) && !ownPlaces.some(isNamed) && !oneTown.test(name);
}
