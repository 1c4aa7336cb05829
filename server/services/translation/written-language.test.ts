import { expect, test } from 'vitest';
import { writtenLanguage } from './written-language.ts';

test.each([
  [['E quantas vêm em cada caixa?'], 'pt'],
  [['Qual o status do meu pedido?'], 'pt'],
  [['¿Tienen en azul?'], 'es'],
  [["Vous l'avez en bleu ?"], 'fr'],
  [['êtes-vous prêt ?'], 'fr'],
  [['Wie lange dauert der Versand?'], 'de'],
  [['Quanto costa la spedizione?'], 'it'],
  [['500 adet istiyorum'], 'tr'],
  [['Gia bao nhieu?'], 'vi'],
  [['Сколько стоит HX-1000?'], 'ru'],
  [['请报 FOB 价格'], 'zh-CN'],
  [['Best price for 500 pcs?'], 'en'],
  [['Call me'], 'en'],
  // What everybody writes tells nothing; what was said before does.
  [['ok', 'MOQ?', '¿Tienen en azul?'], 'es'],
  [['sim, por favor', 'Vocês enviam para o Brasil?'], 'pt'],
  [['Was kostet das?', 'Hello, I need bottles'], 'de'],
  [['merci', 'Is it possible to print our logo?'], 'en'],
  [['你好！', 'What is your best price?'], 'en'],
  [['Do you have 保温杯 in black?'], 'en'],
  [['Ok thanks, y el precio?'], 'es'],
  [['Stainless steel bottle, double wall, BPA free', 'Preciso de 300 peças', 'Vocês têm este modelo?'], 'pt'],
  [['please send invoice', 'Buenos días, necesito cotización para botellas', 'Hola'], 'es'],
  // Who goes on in another language is followed.
  [['When can you ship?', 'We are looking for 500 bottles', 'Hola, buenas tardes'], 'en'],
  [['Сколько стоит доставка?', 'Hello, I need bottles'], 'ru'],
  // Names, and languages that nobody is answered in.
  [['Carlos Mendoza', 'Nairobi'], undefined],
  [['Selamat pagi, saya mau pesan 500 pcs'], undefined],
  [['قیمت چنده؟'], undefined],
  [['Яка ціна?'], undefined],
  [['كم السعر؟'], 'ar'],
  [['Hello', '500 pcs', 'https://quorvel.example/de'], undefined],
  [[], undefined],
  // A text without a space holds nobody up.
  [['-'.repeat(500_000)], undefined],
])('%j: %s', async (texts, language) => {
  expect(await writtenLanguage(texts)).toBe(language);
});
