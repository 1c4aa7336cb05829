import { E164_PHONE_PATTERN } from '../../shared/types.ts';

/** Where numbers are linked from, each with a made-up number as people there write it. */
export const loginCountryCodes = [
  { code: '+86', region: '中国', sample: '13855550142' },
  { code: '+1', region: '美国 / 加拿大', sample: '2025550142' },
  { code: '+44', region: '英国', sample: '7700900142' },
  { code: '+49', region: '德国', sample: '15555550142' },
  { code: '+33', region: '法国', sample: '655550142' },
  { code: '+39', region: '意大利', sample: '3555550142' },
  { code: '+7', region: '俄罗斯 / 哈萨克斯坦', sample: '9555550142' },
  { code: '+65', region: '新加坡', sample: '85550142' },
  { code: '+60', region: '马来西亚', sample: '155550142' },
  { code: '+62', region: '印度尼西亚', sample: '85555550142' },
  { code: '+84', region: '越南', sample: '955550142' },
  { code: '+66', region: '泰国', sample: '855550142' },
  { code: '+91', region: '印度', sample: '9555550142' },
  { code: '+971', region: '阿联酋', sample: '555550142' },
];

export function loginPhonePlaceholder(countryCode: string): string {
  return loginCountryCodes.find(({ code }) => code === countryCode)?.sample ?? '请输入不含区号的手机号';
}

/**
 * The number as WhatsApp wants it, in E.164, or nothing when it can't be one. A number that begins with "+" is whole;
 * others belong to the chosen country and keep a leading 0.
 */
export function normalizeLoginPhone(countryCode: string, typed: string): string | undefined {
  // Address books put invisible signs around a number that is copied.
  const text = typed.replace(/\p{Cf}/gu, '').trim();
  const isWhole = text.startsWith('+');
  const national = isWhole ? text.slice(1) : text;
  if (!/^[\d\s().-]*$/.test(national)) return undefined;
  const digits = national.replace(/\D/g, '');
  const isComplete =
    isWhole || (digits.length >= 6 && loginCountryCodes.some(({ code }) => code === countryCode));
  const phone = (isWhole ? '+' : countryCode) + digits;
  return isComplete && E164_PHONE_PATTERN.test(phone) ? phone : undefined;
}
