import { expect, test } from 'vitest';
import { draftSafeText, isPublicFact, publicFactText } from './text-safety.ts';

test('lines on costs and profits reach nobody, the others stay', () => {
  expect(draftSafeText('规格 10cm；底价另议；\n颜色红')).toBe('规格 10cm；\n颜色红');
  expect(draftSafeText('Size 10\r\nour  cost is low\r\nRed')).toBe('Size 10\nRed');
  expect(draftSafeText('It lowers your cost')).toBe('It lowers your cost');
  expect(draftSafeText('Colour red. Our profit is 12%')).toBe('');
  expect(['CIF · 成本保险费加运费', '成本加运费 85'].map(draftSafeText)).toEqual([
    'CIF · 成本保险费加运费',
    '',
  ]);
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
    Cost: '5',
  };
  expect(Object.entries(facts).filter((fact) => isPublicFact(...fact))).toEqual([]);
});

test('what a product is stays, though its words sound alike', () => {
  const facts = {
    厂家质保: '2年',
    制造商认证: 'CE, UL',
    Manufacturer: 'OEM',
    Factory: 'ISO 9001',
    Address: '1-247 (Modbus)',
    Phone: 'iPhone 12-15',
    Contact: '1NO+1NC',
    'Company colours': 'silver',
    'Part number': '0571-8856-2231',
    电话线: 'RJ11',
    微信支付: '支持',
    IP地址: '192.168.1.100',
  };
  expect(Object.entries(facts).filter((fact) => !isPublicFact(...fact))).toEqual([]);
});

test.each([
  ['304不锈钢，采购价85元，220V', '304不锈钢，220V'],
  ['Steel, 2 mm, cost 12.5 USD', 'Steel, 2 mm,'],
  ['Steel pump. Add: No. 8 Gongye Rd. Cixi. Red', 'Steel pump. Red'],
  ['Maker\tFoo\nTel. 0574 8765 4321\nSize\t5 cm', 'Size\t5 cm'],
  ['不锈钢杯（成本8元），500ml，宁波泽塔有限公司生产，红色', '不锈钢杯，500ml，红色'],
  ['Cup, 500 ml, FOO CO., LTD, No. 8 Gongye Road, Cixi, Ningbo 315300, China', 'Cup, 500 ml,'],
  ['不锈钢杯 500ml 采购价 12元 双层 供应商 泽塔 红色 王总 13800138000', '不锈钢杯 500ml 双层 红色'],
  ['Battery by Foo Energy Co., Ltd., 280Ah cells', '280Ah cells'],
  ['Relay, contact: 1NO, 24 V, Zeta Relays, sales@foo.example, red', 'Relay, contact: 1NO, 24 V, red'],
  ['1. Steel\n2. 采购价 85\n3. Red\n微信 foo8888\n10 kg', '1. Steel\n3. Red\n10 kg'],
])('no model reads what a product costs or whose it is: %j', (text, read) => {
  expect(publicFactText(text).trim()).toBe(read);
});

test.each([
  'Low cost, 5V@2.5A, manual: https://shop.example/a.pdf, WeChat payment',
  'Body made by CNC machining from 6061-T6, anodised black',
  'Contact: phosphor bronze; web: 6 mm',
  '联系方式：RS485，检测报告：通标标准技术服务有限公司出具',
  'P/N: 0571-8856-2231, Part No. 13800138000, CE issued by Foo Testing Co., Ltd.',
])('what praises or describes it is read: %s', (text) => {
  expect(publicFactText(text).replaceAll('\n', '')).toBe(text);
});
