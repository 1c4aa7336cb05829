import { expect, test } from 'vitest';
import { detectLanguage, sourceLanguageFor } from './detect-language.ts';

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

test.each([
  ['Здравствуйте, сколько стоит 12V锂电池电钻套装 с доставкой?', 'ru'],
  ['Price? 蓝牙耳机', 'en'],
  ['¿Tienen 蓝牙耳机?', 'en'],
  ['আমার 蓝牙耳机 লাগবে, দাম কত?', 'en'],
  ['型号ABC-1234567 DDP HAMBURG CFS 多少钱', 'zh'],
  ['请看 https://quorvel.example/item/blue-bottle 👍👍👍', 'zh'],
  ['公司 Wong Kee Hardware Sdn Bhd', 'zh'],
])('who reads Chinese needs a translation unless most words are Chinese: %s', (text, language) => {
  expect(sourceLanguageFor('zh-CN', text)).toBe(language);
  expect(sourceLanguageFor('en', text)).toBe('zh');
});
