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
  [['Hello', '500 pcs', 'https://quorvel.example/de'], undefined],
  [[], undefined],
  // A text without a space holds nobody up.
  [['-'.repeat(500_000)], undefined],
])('%j: %s', async (texts, language) => {
  expect(await writtenLanguage(texts)).toBe(language);
});
