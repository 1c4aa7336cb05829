import { expect, test } from 'vitest';
import { isTranslatable, sameLanguage } from './translation-filter.ts';

test('only what says something in a language is translated', () => {
  const speaking = [
    'Ok',
    '¿Precio?',
    'See www.example.com',
    'see invoice.pdf',
    '"Our offer.pdf" please',
    '报价 👍',
  ];
  const silent = [
    ...['', ' 12,5 ', '👍 ❤️', 'ℹ️', '...'],
    ...['https://models.example/a?b=c', 'WWW.example.com', 'invoice.PDF', '"Our offer 2/3.pdf"'],
  ];
  expect(speaking.filter((text) => !isTranslatable(text))).toEqual([]);
  expect(silent.filter(isTranslatable)).toEqual([]);
  expect(sameLanguage('zh', 'ZH-CN')).toBe(true);
  expect(sameLanguage('zh-CN', 'en')).toBe(false);
});
