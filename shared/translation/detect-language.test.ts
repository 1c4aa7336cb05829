import { expect, test } from 'vitest';
import { detectLanguage } from './detect-language.ts';

test.each([
  ['見積もりをお願いします', 'ja'],
  ['價格 좀 알려주세요', 'ko'],
  ['كم السعر؟', 'ar'],
  ['ราคาเท่าไหร่', 'th'],
  ['请报 FOB 价格', 'zh'],
  ['Сколько стоит?', 'ru'],
  ['Báo giá giúp tôi, cảm ơn', 'vi'],
  ['Bao nhiêu?', 'vi'],
  ['Obrigado pelo preço', 'pt'],
  ['Vocês vendem garrafas?', 'pt'],
  ['OLÁ!', 'pt'],
  ['Danke', 'de'],
  ['Preisliste 2026', 'en'],
  ['¿Cuál es el precio?', 'es'],
  ['Un échantillon gratuit', 'fr'],
  ['Un échantillon gratuit'.normalize('NFD'), 'fr'],
  ['Best price for 500 pcs?', 'en'],
  ['', 'en'],
])('%s: %s', (text, language) => {
  expect(detectLanguage(text)).toBe(language);
});
