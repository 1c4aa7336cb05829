import { expect, test } from 'vitest';
import { languageDisplay } from './languages.ts';

test.each([
  ['EN', { value: 'en', label: '英语', code: 'EN' }],
  ['en-GB', { value: 'en', label: '英语', code: 'EN' }],
  ['zh_HK', { value: 'zh-CN', label: '中文（简体）', code: 'ZH' }],
  ['xx', { value: 'xx', label: '其他语言', code: 'XX' }],
])('%s', (value, display) => {
  expect(languageDisplay(value)).toEqual(display);
});
