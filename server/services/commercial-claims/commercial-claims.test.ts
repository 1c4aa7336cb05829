import { expect, test } from 'vitest';
import { amountsIn, moneyClaims } from './amounts.ts';
import { commercialAssertionText } from './clauses.ts';
import type { CommercialEvidence, EvidenceProduct } from './evidence.ts';
import { ungroundedCommercialClaim } from './evidence-check.ts';
import { ungroundedTextClaim } from './text-source-check.ts';

const today = '2024-05-01';
const product = (given: Partial<EvidenceProduct>): EvidenceProduct => ({
  model: 'A100',
  leadTime: '15天',
  tierPrices: [{ quantity: '500-999', unitPrice: 'USD 5.00' }],
  ...given,
});
const only = (given: Partial<EvidenceProduct> = {}): CommercialEvidence => ({
  products: [product(given)],
  quotes: [],
  today,
});
const quoted = (given = {}): CommercialEvidence => ({
  products: [],
  quotes: [
    {
      number: 'Q-17-005',
      status: 'sent',
      validUntil: '9999-12-31',
      currency: 'USD',
      lines: [{ model: 'A100', unitPrice: 2.456, quantity: 500, incoterm: 'FOB' }],
      ...given,
    },
  ],
  today,
});

test.each([
  ['We cannot confirm the price yet, but the price is USD 5', ' the price is USD 5'],
  ['Could you confirm the quantity you need?', ''],
  ['Could you confirm the order at USD 2.50?', 'Could you confirm the order at USD 2.50'],
  ['目前无法确认，价格5美元', '价格5美元'],
  ['We cannot confirm the stock, USD 4 is fine', 'We cannot confirm the stock, USD 4 is fine'],
  ['We cannot confirm 1,200 USD yet', ''],
  ['The price needs: 1. size 2. port', 'The price needs: \nsize \nport'],
  // The accent is part of the word: nothing is cut inside "début".
  ['Au début USD 5', 'Au début USD 5'],
])('a clause counts if it asserts something: %s', (text, asserted) => {
  expect(commercialAssertionText(text)).toBe(asserted);
});

test.each([
  ['USD 1,200', [{ currency: 'USD', amount: 1200 }]],
  ['1200 美元', [{ currency: 'USD', amount: 1200 }]],
  ['12.50元一件', [{ currency: 'CNY', amount: 12.5 }]],
  ['¥100', [{ currency: '¥', amount: 100 }]],
  ['100 euros', [{ currency: 'EUR', amount: 100 }]],
  ['A100 USD 5, XK-200 $4', [5, 4].map((amount) => ({ currency: 'USD', amount }))],
])('money in %s', (text, claims) => {
  expect(moneyClaims(text)).toEqual(claims);
});

test.each([
  ['3,55 USD', 'USD 3.55'],
  ['USD 2.850', 'USD 2.85 or 2850'],
  ['1.000 Stück, 1 000 штук', 'piece 1 or 1000, piece 1000'],
  ['TB-500 300 pcs, 1000+ sets', 'piece 300, set 1000-'],
  ['٣٫٥ دولار', 'USD 3.5'],
  ['de 30 a 35 días hábiles', 'workday 30-35'],
  ['eine zweijährige Garantie, 两周, %10', 'year 2, week 2, % 10'],
  // Neither days nor a year's length, nor three numbers.
  ['200 dial gauges since 2011年, 15.03.2027', ' 200'],
])('the amounts in "%s" are %s', (text, amounts) => {
  const told = ([least, most]: readonly number[]) =>
    least === most ? `${least}` : `${least}-${most === Number.POSITIVE_INFINITY ? '' : most}`;
  const found = amountsIn(text).map(({ unit, readings }) => `${unit} ${readings.map(told).join(' or ')}`);
  expect(found.join(', ')).toBe(amounts);
});

const tiers = only({
  tierPrices: [
    { quantity: '500-999 pcs', unitPrice: 'USD 5.00' },
    { quantity: 'from 1000 pcs', unitPrice: 'USD 4.00' },
  ],
});

test.each<[text: string, evidence: CommercialEvidence, ungrounded: boolean]>([
  ['Ab 2.000 Stück sinkt der Preis von 5,00 auf 4,00 USD', tiers, false],
  ['800 pcs for USD 4 instead of USD 5', tiers, true],
  ['10% off', only(), true],
  ['这批可以9折', only(), true],
  ['给您九折', only(), true],
  ['The price is 4.5 for 500 pcs', only(), true],
  ['4.5 per piece for 500 pcs', only(), true],
  ['The price is 5 USD per piece for 500 pcs', only(), false],
  ['USD 5.00/pc for 500 pcs', only(), false],
  ['The A100 is CE certified', only(), true],
  ['产品已通过CE认证', only(), true],
  ['Payment received', only(), true],
  ['订单已确认', only(), true],
  ['Our factory is certified', only(), true],
  ['B200 is USD 5', only(), true],
  ['USD 5', only(), false],
  ['A100 is USD 5 for 500 pcs', only(), false],
  ['A100 is USD 5 for 1,000 pcs', only(), true],
  ['A100 is USD 5 for 900-400 pcs', only(), true],
  ['USD 5 FOB', only(), true],
  ['A100 is USD 2.46 FOB', quoted(), false],
  ['A100 is USD 2.45', quoted(), true],
  ['A100 is USD 2.46', quoted({ status: 'void' }), true],
  ['A100 is USD 2.46', quoted({ validUntil: '2020-01-01' }), true],
  ['We ship FOB Shanghai.', only(), false],
  ['FOB 5', only(), true],
  ['XK-200 ships FOB Shanghai', only(), true],
  ['It is USD 5, and I will ask what DDP adds', only(), false],
  ['A set has 16 pieces', only({ name: 'Dinner set, 16 pieces' }), false],
  ['Lead time 15 days', only(), false],
  ['Lead time 15 days', only({ leadTime: '2 weeks' }), true],
  ['500 pcs', only(), false],
  ['1,000 pcs', only({ tierPrices: [{ quantity: '1,000-4,999', unitPrice: '' }] }), false],
  ['MOQ is 500', only(), true],
  ['Which colour do you need?', only(), false],
])('%s', (text, evidence, ungrounded) => {
  expect(ungroundedCommercialClaim(text, evidence)).toBe(ungrounded);
});

test.each([
  ['MOQ 500 pcs', 'Our MOQ is 500 pcs', false],
  ['A100 MOQ 500 pcs', 'Our MOQ is 500 pcs', true],
  ['A100 is USD 5', 'A100 and B200 are USD 5', true],
  ['A100 is USD 5', 'B200 is USD 7; A100 costs USD 5', false],
  ['A100 is USD 5 and delivery takes 15 days', 'A100 costs USD 5, 15 days', true],
  ['A100 lead time 15 days', 'A100 lead time: 15 days', false],
  ['200 sets of the A100 are USD 1,000', 'A100: USD 5 from 100 sets', false],
  ['Production takes 15 days once your deposit is here', '15 days after the deposit', false],
  ['You pay 30% now and 70% later', '30% deposit by T/T', false],
  ['Thank you, which size?', '', false],
])('"%s" beside the source "%s"', (reply, source, ungrounded) => {
  expect(ungroundedTextClaim(reply, source)).toBe(ungrounded);
});

const lamp: CommercialEvidence = {
  products: [
    product({ certifications: 'CE, FDA', specifications: 'shines 12 hours' }),
    product({ model: 'B200' }),
  ],
  quotes: [],
  today,
  facts: ['Samples are free, you pay the courier.', 'Lamps have a warranty of 2 years.', 'B200: MOQ 900 pcs'],
  asked: 'I need 800 pcs of the A100 in 10 days. I paid USD 400 yesterday. Is it in stock? Any discount?',
};

test.each([
  ['Noted: 800 pcs in 10 days.', 'Noted, your 800 pcs can be ready in 10 days.'],
  ['A colleague will check whether it is in stock.', 'It is in stock, how many do you need?'],
  ['Sobald Ihre Anzahlung eingegangen ist, melden wir uns.', 'Ihre Anzahlung ist eingegangen.'],
  ['Бухгалтерия проверит, пришли ли деньги.', 'Спасибо, деньги пришли.'],
  ['La lampe a le marquage CE.', 'La lampe est certifiée ISO 9001.'],
  ['サンプルは無料です。', '修理は無料です。'],
  ['전등은 2년 보증됩니다.', '전등은 3년 보증됩니다.'],
  ['La lámpara alumbra 12 horas.', 'La lámpara estará lista en 12 horas.'],
  ['Ho passato la richiesta di sconto a un collega.', 'Le facciamo uno sconto.'],
  ['Ne zaman lazım?', 'Siparişiniz yarın kargoda.'],
  ['Samples of the A100 and the B200 are free.', 'The A100 and the B200 are in stock.'],
  ['I hear you on the 400.', 'The 400 works for us.'],
  ['A100 giá 5 USD cho 800 cái.', 'A100 giá 4,50 USD cho 800 cái.'],
  ['ฝ่ายขายจะแจ้งเรื่องสต็อกค่ะ', 'มีของพร้อมส่งค่ะ ต้องการกี่ชิ้นคะ'],
  ['مصباح بضمان سنتين 2 سنوات.', 'الضمان 5 سنوات.'],
  ['A produção leva 15 dias.', 'A produção leva 15 dias úteis.'],
  ['800件已记下。', '2800件没问题。'],
  ['Our team will write to you tomorrow.', 'Our team will ship it tomorrow.'],
  ['Die Versandkosten berechnen wir gern.', 'Keine Sorge, den Versand zahlen wir.'],
  ['No puedo prometerle un descuento.', 'Le llega antes de la boda.'],
  ['Nous attendons votre avance, merci.', 'Votre avance est bien là, merci.'],
  ['Чехол можно поменять.', 'Чехол поменяем.'],
  ["We don't have UL, only CE.", 'It is KEBS approved.'],
  ['Muster sind gratis, Sie zahlen nur den Kurier.', 'Den Kurier zahlen wir.'],
  ['Los 400 USD que envió aún no los veo.', 'Los 400 ya están en nuestra cuenta.'],
  ['Your message has arrived.', 'Yes, it arrived this morning.'],
  ['You can order the B200 from 900 pcs.', 'You can start with 50 of the B200.'],
  ['L’usine vérifie si le plastique est sûr.', 'Le plastique est sans danger.'],
])('"%s" may be told, and not "%s"', (open, promise) => {
  expect([open, promise].map((text) => ungroundedCommercialClaim(text, lamp))).toEqual([false, true]);
});
