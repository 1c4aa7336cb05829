import { expect, test } from 'vitest';
import { draftSafeText, isPublicFact, publicFactText, withoutSupplier } from './text-safety.ts';

test('lines on costs and profits reach nobody, the others stay', () => {
  expect(draftSafeText('规格 10cm；底价另议；\n颜色红')).toBe('规格 10cm；\n颜色红');
  expect(draftSafeText('Size 10\r\nour  cost is low\r\nRed')).toBe('Size 10\nRed');
  expect(draftSafeText('It lowers your cost')).toBe('It lowers your cost');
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
  expect(isPublicFact('Part number', '0571-8856-2231')).toBe(true);
  const remarks = ['Ask Wang, 138 0013 8000', '拿货 85元', 'Factory price 12'];
  expect(remarks.filter((remark) => isPublicFact('Remarks', remark))).toEqual([]);
  const text =
    'Low-cost steel pump. Manufacturer: Ningbo Foo Co. Tel: 0574-8888. Colour: red\n出厂价 5 元；联系人：张三；功率：2 kW';
  expect(publicFactText(text)).toBe('Low-cost steel pump. Colour: red\n功率：2 kW');
  const relay =
    'Relay made by Foo Ltd. Contact: 10A, Supplier: Foo, Size: 5 cm 厂家：泽塔 颜色：红 王总 13800138000';
  expect(publicFactText(relay)).toBe('Contact: 10A, Size: 5 cm 颜色：红');
});

test.each([
  ['304不锈钢，采购价85元，220V', '304不锈钢，220V'],
  ['304不锈钢，成本 1,250，红色', '304不锈钢，红色'],
  ['Steel, 2 mm, cost 12.5 USD', 'Steel, 2 mm'],
  ['Carton, 10 pcs. 供应商 泽塔', 'Carton, 10 pcs.'],
  ['Steel pump. Add: No. 8 Gongye Rd. Cixi. Red', 'Steel pump. Red'],
  ['Maker\tFoo\nTel. 0574 8765 4321\nSize\t5 cm', 'Size\t5 cm'],
  ['铜芯电机。宁波泽塔泵业有限公司生产', '铜芯电机。'],
  // What stands beside it stays, and nobody sees that something is gone.
  ['不锈钢杯（成本8元），500ml，宁波泽塔有限公司生产，红色', '不锈钢杯，500ml，红色'],
  ['Cup, 500 ml, FOO CO., LTD, No. 8 Gongye Road, Cixi, Ningbo 315300, China', 'Cup, 500 ml'],
  ['不锈钢杯 500ml 采购价 12元 双层 供应商 泽塔 红色 王总 13800138000', '不锈钢杯 500ml 双层 红色'],
  ['Relay, contact: 1NO, 24 V, Zeta Relays, sales@foo.example, red', 'Relay, contact: 1NO, 24 V, red'],
  ['Steel, cost 12.5 USD\nSize: 5 cm, Supplier: Foo. Red', 'Steel\nSize: 5 cm. Red'],
  ['1. Steel\n2. 采购价 85\n3. Red\n\nSupplier: Foo, Cixi\n\nSize: 5', '1. Steel\n3. Red\n\nSize: 5'],
  ['Red\nsales@foo.example\nwww.foo.example\n微信 foo8888\n+86 574 8765 4321\n10 kg', 'Red\n10 kg'],
])('no paper prints what a product costs or whose it is: %j', (text, printed) => {
  expect(withoutSupplier(text)).toBe(printed);
});

test.each([
  '运行成本低，节能 30%；供货周期 30 天；3元锂电池',
  'Low cost, 5V@2.5A, manual: https://shop.example/a.pdf, WeChat payment',
  'Contact: phosphor bronze; web: 6 mm',
  '降低人工成本50%，可节省人工成本3人；检测报告：通标标准技术服务有限公司出具',
  'Reduces labour cost by 40%. P/N: 0571-8856-2231, Part No. 13800138000, CE issued by Foo Testing Co., Ltd.',
])('what praises or describes it is printed: %s', (text) => {
  expect(withoutSupplier(text)).toBe(text);
});
