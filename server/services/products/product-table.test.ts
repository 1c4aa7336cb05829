import { buffer } from 'node:stream/consumers';
import { deflateRawSync } from 'node:zlib';
import ExcelJS from 'exceljs';
import { expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { emptyProduct } from '../../../shared/products/product.ts';
import { suggestMapping } from '../../../shared/products/product-import.ts';
import { mapProductRow, readProductTable } from './product-table.ts';

const gb18030 = Buffer.from('d0cdbac52cc6b7c3fb0a412d312ccbaeb1c30a', 'hex');

test.each([
  [
    'of a Chinese spreadsheet',
    gb18030,
    [
      ['型号', '品名'],
      ['A-1', '水泵'],
    ],
  ],
  [
    'with a byte-order mark',
    '\uFEFFSKU,\n\n"A, 1","two\nlines"\r,,\n',
    [
      ['SKU', '未命名列 2'],
      ['A, 1', 'two\nlines'],
      ['', ''],
    ],
  ],
  [
    'with rows of different lengths',
    'a,b\n1\n1,2,3\n',
    [
      ['a', 'b'],
      ['1', ''],
      ['1', '2'],
    ],
  ],
])('a CSV %s is read', async (_, content, [headers, ...rows]) => {
  expect(await readProductTable(Buffer.from(content), '.csv')).toMatchObject({ headers, rows });
});

test('a workbook is read as its owner sees it', async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet('2022', { state: 'hidden' }).addRows([['型号'], ['A-0']]);
  workbook.addWorksheet('封面').getCell('A1').font = { bold: true };
  const sheet = workbook.addWorksheet('价格');
  sheet.getRow(2).values = ['型号', '日期', undefined, '价格', '备注', 'In stock', '佣金率 %', 'HS'];
  sheet.getRow(5).values = [
    { richText: [{ text: 'A-' }, { font: { bold: true }, text: '1' }] },
    new Date('2026-03-01T00:00:00Z'),
    undefined,
    { formula: 'D9*2', result: 12.5 },
    { text: '官网', hyperlink: 'https://example.com' },
    true,
    0.07,
    101_210_010,
  ];
  sheet.getCell('G5').numFmt = '0.0%';
  sheet.getCell('H5').numFmt = '0000000000';
  sheet.getRow(6).values = ['   '];
  sheet.getRow(7).values = [
    'A-2',
    'soon',
    undefined,
    { formula: 'D10' },
    { error: '#N/A' },
    1_234_567.891,
    0.1 + 0.2,
    8_413_709_990,
  ];
  const bytes = Buffer.from(await workbook.xlsx.writeBuffer());
  expect(await readProductTable(bytes, '.xlsx')).toMatchObject({
    headers: ['型号', '日期', '未命名列 3', '价格', '备注', 'In stock', '佣金率 %', 'HS'],
    rows: [
      ['A-1', '2026-03-01', '', '12.5', '官网', 'true', '7%', '0101210010'],
      ['A-2', 'soon', '', '', '', '1234567.891', '0.3', '8413709990'],
    ],
  });
});

test('a number that is only shown in dollars, euros or pounds is no amount in yuan', async () => {
  const formats = {
    '"$"#,##0.00': '$12.5',
    '[$$-409]#,##0.00_);[Red]\\([$$-409]#,##0.00\\)': '$12.5',
    '_ [$US$-409]* #,##0.00_ ': 'US$12.5',
    '#,##0.00\\ [$€-2]': '€12.5',
    '[$£-en-GB]0.00': '£12.5',
    '[$USD] 0.00': 'USD12.5',
    '¥#,##0.00': '12.5',
    '[$¥-804]#,##0.00': '12.5',
    '_-* #,##0.00\\ _€_-': '12.5',
    '[$-409]yyyy': '1900-01-11',
  };
  const bytes = await workbookWith((sheet) => {
    sheet.addRow(Object.keys(formats));
    const row = sheet.addRow(Object.keys(formats).map(() => 12.5));
    for (const [index, format] of Object.keys(formats).entries()) row.getCell(index + 1).numFmt = format;
  });
  const [row = []] = (await readProductTable(bytes, '.xlsx')).rows;
  expect(row).toEqual(Object.values(formats));

  const price = [{ column: 0, field: 'exwPrice' as const }];
  expect(mapProductRow(row, price).exwPrice).toBe('$12.5');
  const named = [
    ...price,
    { column: 1, field: 'costCurrency' as const },
    { column: 2, field: 'fobPrice' as const },
  ];
  expect(mapProductRow(['$12.5', 'USD', '$15'], named)).toMatchObject({ exwPrice: 12.5, fobPrice: '$15' });
  expect(mapProductRow(['$12.5', '', '$15'], named).exwPrice).toBe('$12.5');
});

test.each([
  ['单价（美元）', '12.5', 'USD', 12.5],
  ['EXW US$', '$12.5', 'USD', 12.5],
  ['EXW (USD/pc)', '€12.5', 'USD', '€12.5'],
  ['EXW (RMB, 1 USD = 7.1)', '88', 'CNY', 88],
  ['含税单价元（1美元=7.1）', '88', 'CNY', 88],
  ['EXW ¥ (1 USD = 7.1)', '88', 'CNY', 88],
])('a heading %s makes %s a cost of %s %s', (heading, cell, costCurrency, exwPrice) => {
  const mapping = [
    { column: 0, field: 'exwPrice' as const },
    { column: 1, field: 'costCurrency' as const },
  ];
  expect(mapProductRow([cell], mapping, [heading, '币种'])).toMatchObject({ costCurrency, exwPrice });
  expect(mapProductRow([cell, 'EUR'], mapping, [heading, '币种'])).toMatchObject({ costCurrency: 'EUR' });
});

test('merged cells, pictures in cells and copied formulas count for what a price list shows', async () => {
  const picture = { formula: '_xlfn.DISPIMG("ID_1",1)', result: '=DISPIMG("ID_1",1)' };
  const bytes = await workbookWith((sheet) => {
    sheet.addRows([
      [picture],
      ['型号', '品名', '规格', 'EXW_x000D_\n基价', '图片'],
      [8801, '水_x000D_\n泵_x000D_', null, 12.5],
      ['A-2', null, null, null, picture],
      [' '],
      ['A-3', null, null, 9],
    ]);
    sheet.getCell('A3').numFmt = '@';
    for (const range of ['B3:C6', 'D3:D5', 'E2:E3']) sheet.mergeCells(range);
    for (let row = 7; row < 300; row++) sheet.getCell(row, 4).value = { formula: 'F1', result: '' };
  });
  expect(await readProductTable(bytes, '.xlsx')).toMatchObject({
    headers: ['型号', '品名', '规格', 'EXW\n基价', '图片'],
    rows: [
      ['8801', '水\n泵', '', '12.5', ''],
      ['A-2', '水\n泵', '', '12.5', ''],
      ['A-3', '水\n泵', '', '9', ''],
    ],
  });
});

test.each([
  ['terms beside all of it', 5, '定金 30%，余款见提单副本。'.repeat(20), '泵'],
  ['hardly any room left', 96, '', ''],
])('a list with %s is not refused for its merged cells', async (_, length, terms, name) => {
  const bytes = await workbookWith((sheet) => {
    sheet.addRows([
      ['型号', '品名', '条款'],
      ['A', '泵', terms],
    ]);
    for (let row = 3; row <= 201; row++) sheet.addRow(['型'.repeat(length)]);
    for (const range of ['B2:B201', 'C2:C201']) sheet.mergeCells(range);
  });
  const { rows } = await readProductTable(bytes, '.xlsx');
  expect([rows[0], rows[199]]).toEqual([
    ['A', '泵', terms],
    ['型'.repeat(length), name, ''],
  ]);
});

const csv = (rows: number, cell = 'x') => Buffer.from(`${cell}\n`.repeat(rows));
async function workbookWith(fill: (sheet: ExcelJS.Worksheet) => void): Promise<Buffer> {
  const workbook = new ExcelJS.Workbook();
  fill(workbook.addWorksheet());
  return Buffer.from(await workbook.xlsx.writeBuffer());
}
const usual = await workbookWith((sheet) => sheet.addRows([['a'], ['b']]));

/** With one file, of whose size the archive says nothing. */
function lyingWorkbook(path: string, text: Buffer): Buffer {
  const content = deflateRawSync(text);
  const name = Buffer.from(path);
  const header = Buffer.alloc(30);
  header.writeUInt32LE(0x04034b50);
  header.writeUInt16LE(8, 8);
  header.writeUInt32LE(content.length, 18);
  header.writeUInt16LE(name.length, 26);
  const entry = Buffer.alloc(46);
  entry.writeUInt32LE(0x02014b50);
  entry.writeUInt16LE(8, 10);
  entry.writeUInt32LE(content.length, 20);
  entry.writeUInt32LE(1000, 24);
  entry.writeUInt16LE(name.length, 28);
  const end = Buffer.alloc(22);
  end.writeUInt32LE(0x06054b50);
  end.writeUInt16LE(1, 8);
  end.writeUInt16LE(1, 10);
  end.writeUInt32LE(entry.length + name.length, 12);
  end.writeUInt32LE(header.length + name.length + content.length, 16);
  return Buffer.concat([header, name, content, entry, name, end]);
}

/** With `tabs` that all show one sheet. */
function craftedWorkbook(tabs: number, sheet: string): Promise<Buffer> {
  const relations = (kind: string, target: string) =>
    `<Relationships><Relationship Id="a" Type="/${kind}" Target="${target}"/></Relationships>`;
  const files = {
    '_rels/.rels': relations('officeDocument', 'book.xml'),
    '_rels/book.xml.rels': relations('worksheet', 'sheet.xml'),
    'book.xml': `<workbook>${'<sheet id="a"/>'.repeat(tabs)}</workbook>`,
    'sheet.xml': `<worksheet>${sheet}`,
  };
  const zip = new ZipFile();
  for (const [path, text] of Object.entries(files)) zip.addBuffer(Buffer.from(text), path);
  zip.end();
  return buffer(zip.outputStream as NodeJS.ReadableStream);
}

test.each([
  ['a CSV in no known encoding', '.csv', Buffer.from([0x61, 0xff, 0x0a, 0x62]), 'CSV 编码无法识别'],
  ['a CSV with an open quote', '.csv', Buffer.from('a\n"b'), 'CSV 格式无效'],
  ['headings alone', '.csv', csv(1), '需要一行表头'],
  ['201 products', '.csv', csv(202), '每次最多导入'],
  ['nothing but commas', '.csv', Buffer.alloc(1_000_000, ','), '每次最多导入'],
  ['a long cell', '.csv', csv(2, 'x'.repeat(5001)), '预览内容过大'],
  ['much text', '.csv', csv(201, 'x'.repeat(300)), '预览内容过大'],
  ['an empty workbook', '.xlsx', Buffer.alloc(3), 'XLSX 文件为空'],
  ['something else', '.xlsx', Buffer.alloc(300), '不是有效的 XLSX 文件'],
  [
    'half a workbook',
    '.xlsx',
    Buffer.concat([usual.subarray(0, 900), usual.subarray(-22)]),
    'XLSX 文件已损坏',
  ],
  [
    'one that hides its size',
    '.xlsx',
    lyingWorkbook('xl/workbook.xml', Buffer.alloc(60 * 1024 * 1024, ' ')),
    '解压后超过 50 MB',
  ],
  [
    'one without an end',
    '.xlsx',
    lyingWorkbook('_rels/.rels', Buffer.alloc(50_000, '<a>')),
    'XLSX 文件已损坏',
  ],
  ['one without cells', '.xlsx', await workbookWith(() => {}), '没有可导入的数据'],
  [
    'a row far below',
    '.xlsx',
    await workbookWith((sheet) => Object.assign(sheet.getCell('A10001'), { value: 1 })),
    '每次最多导入',
  ],
  [
    'a column far right',
    '.xlsx',
    await workbookWith((sheet) => Object.assign(sheet.getCell('CW1'), { value: 1 })),
    '每次最多导入',
  ],
  [
    'a sheet that 400,000 tabs show',
    '.xlsx',
    await craftedWorkbook(400_000, `${'<row/>'.repeat(10_000)}</worksheet>`),
    '没有可导入的数据',
  ],
  [
    'a row without an end, at its first cell too many',
    '.xlsx',
    await craftedWorkbook(1, `<row>${'<c><v>1</v></c>'.repeat(101)}<<`),
    '每次最多导入',
  ],
])('%s is refused', async (_, extension, bytes, message) => {
  await expect(readProductTable(bytes, extension)).rejects.toMatchObject({
    code: 'IMPORT_TABLE_INVALID',
    message: expect.stringContaining(message),
  });
});

test('200 products are not too many', async () => {
  expect((await readProductTable(csv(201), '.csv')).rows).toHaveLength(200);
});

test('columns find their fields, and cells become what the fields hold', () => {
  const headers = [
    'SKU',
    '产品 名称',
    'Currency',
    '图片',
    'EXW 基价',
    '型号',
    '利润率（%）',
    '每箱体积',
    '国内运费',
    '别的',
  ];
  const mapping = suggestMapping(headers);
  expect(mapping.map(({ column }) => column)).toEqual([0, 1, 2, 3, 4, 6, 7, 8]);
  const pictures = 'a.jpg; b.jpg；\nw_200,h_200/c.jpg, https://d.jpg';
  const row = [' A-1 ', '', 'usd', pictures, '1,234.50', 'B', '13%', 'about 5', '4,38', 'x'];
  expect(mapProductRow(row, mapping)).toEqual({
    ...emptyProduct,
    model: 'A-1',
    costCurrency: 'USD',
    images: ['a.jpg', 'b.jpg', 'w_200,h_200/c.jpg', 'https://d.jpg'],
    exwPrice: 1234.5,
    profitRate: 13,
    cbm: 'about 5',
    inlandFreight: '4,38',
  });
});
