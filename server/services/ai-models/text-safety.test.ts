import { expect, test } from 'vitest';
import { draftSafeText, isPublicFact, publicFactText, receptionSafeSentences } from './text-safety.ts';

test('lines on costs and profits reach nobody, the others stay', () => {
  expect(draftSafeText('规格 10cm；底价另议；\n颜色红')).toBe('规格 10cm；\n颜色红');
  expect(draftSafeText('Size 10\r\nour  cost is low\r\nRed')).toBe('Size 10\nRed');
  expect(draftSafeText('It lowers your cost; ask us')).toBe('It lowers your cost; ask us');
  expect(draftSafeText('Colour red. Our profit is 12%')).toBe('');
  expect(['CIF · 成本保险费加运费', '成本加运费 85'].map(draftSafeText)).toEqual([
    'CIF · 成本保险费加运费',
    '',
  ]);
});

test.each([
  ['Be polite. Never mention our cost. Ask for the port.', 'Be polite. Ask for the port.'],
  ['先问数量！不要提成本价。不谈佣金。定金30%。', '先问数量！定金30%。'],
  ['We take no commission. Be brief.', 'We take no commission. Be brief.'],
  ['Shop password: a.b1. Be brief.', ''],
])('a sentence on costs silences none of the others: %j', (text, read) => {
  expect(receptionSafeSentences(text)).toBe(read);
});

test('who makes a product, how to reach them and what it costs are no facts for customers', () => {
  const facts = {
    Manufacturer: 'Foo',
    'Supplier name': 'Foo',
    'Made by': 'Foo',
    'Manufactured by': 'Foo',
    'Company Address': 'No. 8 Gongye Road, Cixi',
    Phone: '+86 138 0013 8000',
    'E-mail': 'wang@foo.example',
    Fax: '0086-574-8765-4321',
    生产厂家: '泽塔',
    供应商名称: '泽塔',
    联系人: '张三',
    电话: '0574-8765 4321',
    固话: '(0574) 87654321',
    微信: 'zeta_8888',
    网址: 'www.foo.example',
    店铺: 'https://shop.example/foo?id=1',
    地址: '永康市五金城8号',
    备注: '拿货 85元',
    含税价: '22.5',
    最低价: 'USD 2',
    'Ex-factory price': '5',
    批发价: '八块五',
    Cost: '5',
    bankFee: '5',
  };
  expect(Object.entries(facts).filter((fact) => isPublicFact(...fact))).toEqual([]);
});

test('what a product is stays, though its words sound alike', () => {
  const facts = {
    厂家质保: '2年',
    制造商认证: 'CE, UL',
    Address: '1-247 (Modbus)',
    Phone: 'iPhone 12-15',
    Contact: '1NO+1NC',
    'Company colours': 'silver',
    电话线: 'RJ11',
    微信支付: '支持',
    IP地址: '192.168.1.100',
  };
  expect(Object.entries(facts).filter((fact) => !isPublicFact(...fact))).toEqual([]);
});

test.each([
  ['304不锈钢；采购价85元，220V；\n红色', '304不锈钢；\n红色'],
  ['1. Steel\n2. 出厂价 85\n3. Red\n微信 foo8888\n\n10 kg', '1. Steel\n3. Red\n\n10 kg'],
  ['Made of stainless steel. By Foo Co., Ltd. Ningbo, No. 8 Gongye Rd. Cixi', 'Made of stainless steel.'],
  ['Colour: red | Factory price approx. USD 5 incl. VAT | 2 kg', 'Colour: red | 2 kg'],
])('no model reads a sentence on what a product costs or whose it is: %j', (text, read) => {
  expect(publicFactText(text).trim()).toBe(read);
});
