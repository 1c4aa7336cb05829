import { z } from 'zod';

export const currencies = [
  'CNY',
  'USD',
  'EUR',
  'JPY',
  'GBP',
  'AUD',
  'CAD',
  'HKD',
  'SGD',
  'RUB',
  'AED',
  'BRL',
  'MXN',
] as const;

/** Of an amount that is none in yuan. */
export const foreignSign = /[A-Z]*\$|[€£]|USD|EUR|GBP/;

export type Currency = (typeof currencies)[number];

export const currencySchema = /* @__PURE__ */ z.enum(currencies);

export const currencyNames: Record<Currency, string> = {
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
};
