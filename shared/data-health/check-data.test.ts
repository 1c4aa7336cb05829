import { expect, test } from 'vitest';
import type { ListedDocument } from '../documents/document-types.ts';
import type { Product } from '../products/product.ts';
import { checkData, type DataHealthInput } from './check-data.ts';

const now = new Date('2026-03-10T02:00:00Z');
const fine = {
  model: 'A1',
  name: '',
  hsCode: '8501',
  rebate_rate: 13,
  rebate_source: 'hs',
  exwPrice: 5,
  cartonQty: 10,
  cartonWeight: 12,
  cbm: 0.05,
};
const product = (gaps: object) => ({ ...fine, ...gaps }) as unknown as Product;
const quotation = (given: object, validUntil = '2026-03-09') =>
  ({
    type: 'QUOTATION',
    status: 'sent',
    number: 'QT-1',
    deletedAt: null,
    payload: { validUntil },
    ...given,
  }) as unknown as ListedDocument;
const day = 86_400_000;
const healthy: DataHealthInput = {
  products: [product({})],
  contacts: [],
  documents: [],
  lanes: [],
  usesOcean: false,
  lastBackupAt: new Date(now.getTime() - 7 * day).toISOString(),
  backupAvailable: true,
};
const issuesOf = (given: Partial<DataHealthInput>) => checkData({ ...healthy, ...given }, now).issues;

test('what is complete raises nothing', () => {
  const documents = [quotation({}, '2026-03-10'), quotation({ status: 'void' }), quotation({ type: 'PI' })];
  expect(checkData({ ...healthy, documents }, now)).toMatchObject({ issues: [], serious: 0, advice: 0 });
});

test('each gap is counted in full, and the first five records are named', () => {
  const products = [
    ...Array.from({ length: 6 }, () => product({ hsCode: ' ' })),
    product({ model: '', name: '电机', rebate_source: 'missing', cartonQty: 0, exwPrice: null }),
  ];
  const contacts = [{ alias: '', displayName: '', phone: '', company: '' }];
  const report = checkData({ ...healthy, products, contacts, documents: [quotation({})] }, now);
  expect(report).toMatchObject({ serious: 4, advice: 1, missingPhones: 1, missingCompanies: 1 });
  expect(report.issues.map(({ id, count, details }) => [id, count, details.at(-1)])).toEqual([
    ['hs', 7, 'A1：HS 编码'],
    ['dimensions', 1, '电机：单件重量、单件体积'],
    ['cost', 1, '电机'],
    ['customers', 1, '未命名联系人：缺电话、公司名'],
    ['expired-quotes', 1, 'QT-1：已过期 1 天（2026-03-09 到期）'],
  ]);
  expect(report.issues[0]?.details).toHaveLength(5);
});

test('sea freight needs a rate of today', () => {
  const [past, future] = [
    { validFrom: '2026-01-01', validUntil: '2026-03-09' },
    { validFrom: '2026-04-01', validUntil: '2026-05-01' },
  ];
  expect(issuesOf({ usesOcean: true })).toMatchObject([{ title: '海运运价表为空', count: 0 }]);
  expect(issuesOf({ usesOcean: true, lanes: [past, future] })).toMatchObject([
    { count: 2, details: ['共 2 条，当前有效 0 条；CIF / DDP 报价前请维护（已过期 1 条）'] },
  ]);
  expect(issuesOf({ usesOcean: true, lanes: [past, { ...past, validUntil: '2026-03-10' }] })).toEqual([]);
});

test('a backup may be seven days old, where one can be made', () => {
  const lastBackupAt = new Date(now.getTime() - 7 * day - 1).toISOString();
  expect(issuesOf({ lastBackupAt })).toMatchObject([
    { title: '已 7 天没有备份', details: ['上次备份：2026/3/3 09:59:59'] },
  ]);
  expect(issuesOf({ lastBackupAt: null })).toMatchObject([{ title: '从未备份' }]);
  expect(issuesOf({ lastBackupAt: null, backupAvailable: false })).toEqual([]);
});
