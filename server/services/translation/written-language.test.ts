import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { writtenLanguage } from './written-language.ts';

interface BuyerChat {
  /** What the buyer reads; "other" where nobody can answer in it. */
  language: string;
  texts: string[];
}

const answeredIn = async (newestFirst: string[]) => (await writtenLanguage(newestFirst)) ?? 'en';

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
  [['你好，我想订200台水泵'], 'zh-CN'],
  [['LEDランプを200個注文したいのですが'], 'ja'],
  [['ขอราคาส่ง100ชิ้นครับ'], 'th'],
  [['Is it this? https://quorvel.example/保温杯500ml不锈钢'], 'en'],
  [['请问这个多少钱https://quorvel.example/item/123'], 'zh-CN'],
  [['Best price for 500 pcs?'], 'en'],
  [['Call me'], 'en'],
  // What everybody writes tells nothing; what was said before does.
  [['ok', 'MOQ?', '¿Tienen en azul?'], 'es'],
  [['sim, por favor', 'Vocês enviam para o Brasil?'], 'pt'],
  [['Können Sie mir den Preis für 500 blaue Flaschen nennen?', 'Hello, I need bottles'], 'de'],
  [['merci', 'Is it possible to print our logo?'], 'en'],
  [['你好！', 'What is your best price?'], 'en'],
  [['Do you have 保温杯 in black?'], 'en'],
  [['Ok thanks, y el precio?'], 'es'],
  // Who copies Chinese need not read it; the Chinese add a few words of English.
  [['Hello, I saw your 12V锂电池电钻套装, what is the price?'], 'en'],
  [['Please ship to 广东省广州市白云区石井街道 12 号 3 栋 402 室 李小姐 收, thanks'], 'en'],
  [['Please ship to this address:\n广州市白云区石井街道 12 号 3 栋 402 室'], 'en'],
  [['Hi I want to buy this one 304不锈钢保温饭盒学生便携'], 'en'],
  [['Price? 迷你手持小风扇'], 'en'],
  [['广州市白云区石井街道 3 栋 李小姐 送货请提前预约', 'ok i pay today', '你好'], 'en'],
  [['义乌市后宅街道 88 号 唛头 K77', 'Сколько стоит доставка?'], 'ru'],
  [['有现货吗', '广州市白云区石井街道 3 栋', 'thanks'], 'zh-CN'],
  [['明天付款', 'ok', 'FOB价格', 'HX-1000'], 'zh-CN'],
  [['thanks', '单号发下', '发货了没'], 'zh-CN'],
  [['把 invoice 发过来', '有没有现货'], 'zh-CN'],
  [['thank you', '抬头改一下'], 'zh-CN'],
  [['Hello', '呢料大衣, size M please', '毛呢面料'], 'en'],
  [['请问这个 power bank with my logo 多少钱'], 'zh-CN'],
  [['我要100个水泵, thanks my friend'], 'zh-CN'],
  [['Hello my friend 请问这个水泵最低多少钱 thank you very much'], 'zh-CN'],
  [['thank you my friend', '请问这个产品多少钱'], 'zh-CN'],
  [['Stainless steel bottle, double wall, BPA free', 'Preciso de 300 peças', 'Vocês têm este modelo?'], 'pt'],
  [['please send invoice', 'Buenos días, necesito cotización para botellas', 'Hola'], 'es'],
  [['Thank you very much', '好的，明白了'], 'zh-CN'],
  [['这个怎么卖', 'Hello! Can I get more info on this?'], 'zh-CN'],
  [['Price?', '锅炉给水泵'], 'en'],
  // Who quotes a supplier asks in their own language what it means.
  [['My other supplier says 亲，这款没有现货，需要等15天 is this true?'], 'en'],
  [['Can you translate this for me?', '麻烦您核对一下地址'], 'en'],
  [['货还没有到', 'агент так написал', 'здравствуйте'], 'ru'],
  // Who goes on in another language is followed.
  [['When can you ship?', 'We are looking for 500 bottles', 'Hola, buenas tardes'], 'en'],
  [['Сколько стоит доставка?', 'Hello, I need bottles'], 'ru'],
  // Names, and languages that nobody is answered in: English.
  [['Carlos Mendoza', 'Nairobi'], 'en'],
  [['coffee machine', 'Buenos Aires', 'Hi im João Silva'], 'en'],
  [['precio a Buenos Aires', 'Soy João Silva'], 'es'],
  [['Selamat pagi, saya mau pesan 500 pcs'], 'en'],
  [['bhai price kya hai'], 'en'],
  [['theek hai'], 'en'],
  [['video hai koi?'], 'en'],
  [['hai cai mau xanh'], 'vi'],
  [['Hai quanto tempo?'], 'it'],
  [['قیمت چنده؟'], 'en'],
  [['Яка ціна?'], 'en'],
  [['Сайн байна уу, үнэ хэд вэ?'], 'en'],
  [['كم السعر؟'], 'ar'],
  [['Hello', '500 pcs', 'https://quorvel.example/de'], 'en'],
  [[], 'en'],
])('%j: %s', async (texts, language) => {
  expect(await answeredIn(texts)).toBe(language);
});

test('a text without a space holds nobody up', async () => {
  for (const text of ['-', 'Ab', 'A']) expect(await answeredIn([text.repeat(500_000)])).toBe('en');
});

test('short and careless chats: nobody is ever answered in a third language, and most in their own', async () => {
  const chats: BuyerChat[] = JSON.parse(readFileSync(new URL('buyer-chats.json', import.meta.url), 'utf8'));
  const inThird: string[] = [];
  let asked = 0;
  let inOwn = 0;
  for (const { language, texts } of chats) {
    const own = language === 'other' ? 'en' : language;
    for (const index of texts.keys()) {
      const said = texts.slice(0, index + 1);
      const answered = await answeredIn(said.toReversed());
      asked += 1;
      if (answered === own) inOwn += 1;
      else if (answered !== 'en') inThird.push(`${answered}: ${said.join(' / ')}`);
    }
  }
  expect(inThird).toEqual([]);
  expect(inOwn / asked).toBeGreaterThan(0.9);
});
