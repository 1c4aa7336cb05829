import { expect, test } from 'vitest';
import { draftSafeText, isPublicFact, publicFactText } from './text-safety.ts';

test('lines on costs and profits reach nobody, the others stay', () => {
  expect(draftSafeText('规格 10cm；底价另议；\n颜色红')).toBe('规格 10cm；\n颜色红');
  expect(draftSafeText('Size 10\r\nour  cost is low\r\nRed')).toBe('Size 10\nRed');
  expect(draftSafeText('Colour red. Our profit is 12%')).toBe('');
});

test.each([
  [
    'Manufacturer',
    'Made by',
    'Supplier name',
    'Factory Tel.',
    'Contact person',
    'Phone number',
    'Company Address',
    'E-mail',
    'Sales manager',
  ],
  [
    '生产厂家',
    '供应商',
    '联系人',
    '联系电话',
    '老板电话',
    '业务员',
    '电话',
    '地址',
    '手机号',
    '厂址',
    '微信号',
  ],
  ['进价', '出厂价', '拿货价', '最低价', '进货价', 'Ex-factory price', 'Cost'],
])('who makes a product and what it costs are no facts for customers: %s …', (...names) => {
  expect(names.filter((name) => isPublicFact(name, '5'))).toEqual([]);
});

test('what a product is stays, though its words sound alike', () => {
  const names = [
    'Contact material',
    'Company colours',
    '适用手机',
    'Phone model',
    '电话线',
    '微信支付',
    '传真速度',
    'Made in',
    'IP地址',
    'Addition',
    '颜色',
  ];
  expect(names.filter((name) => !isPublicFact(name, 'Silver'))).toEqual([]);
  expect(isPublicFact('Contact', '1NO+1NC')).toBe(true);
  expect(isPublicFact('Remarks', 'Ask Wang, 138 0013 8000')).toBe(false);
  const text =
    'Low-cost steel pump. Manufacturer: Ningbo Foo Co. Tel: 0574-8888. Colour: red\n出厂价 5 元；联系人：张三；功率：2 kW';
  expect(publicFactText(text)).toBe('Low-cost steel pump. Colour: red\n功率：2 kW');
  const relay =
    'Relay made by Foo Ltd. Contact: 10A, Supplier: Foo, Size: 5 cm 厂家：泽塔 颜色：红 王总 13800138000';
  expect(publicFactText(relay)).toBe('Contact: 10A, Size: 5 cm');
});
