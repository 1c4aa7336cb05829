import { z } from 'zod';

export const currencyNames = {
  CNY: '人民币',
  USD: '美元',
  EUR: '欧元',
  JPY: '日元',
  GBP: '英镑',
  AUD: '澳元',
  CAD: '加元',
  HKD: '港元',
  SGD: '新加坡元',
  RUB: '卢布',
  AED: '阿联酋迪拉姆',
  BRL: '巴西雷亚尔',
  MXN: '墨西哥比索',
} as const;

export type Currency = keyof typeof currencyNames;

export const currencies = Object.keys(currencyNames) as Currency[];

export const currencySchema = /* @__PURE__ */ z.enum(currencies);

/** Of an amount that is none in yuan. */
export const foreignSign = /[A-Z]*\$|[€£]|USD|EUR|GBP/;
