// Only contact-directory.tsx uses it.

import { nameCollator } from '../../shared/contacts/contact-list.ts';

/** Chinese words begin with none of I, U and V. */
const letters = 'ABCDEFGHJKLMNOPQRSTWXYZ';
/** For each letter the character that a Chinese dictionary has first under it. */
const firstCharacters = [...'阿八擦搭蛾发噶哈击喀垃妈拿哦啪期然撒塌挖昔压匝'];

/** The letter of a directory under which the name stands; "#" for what begins with none. */
export function contactLetter(name: string): string {
  const first = name.trim().normalize('NFD').replace(/\p{M}/gu, '').charAt(0);
  if (/[a-z]/i.test(first)) return first.toUpperCase();
  if (!/\p{Script=Han}/u.test(first)) return '#';
  const place = firstCharacters.findLastIndex((character) => nameCollator.compare(character, first) <= 0);
  return letters.charAt(Math.max(0, place));
}
