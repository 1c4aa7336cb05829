import type { ListedDocument } from '../documents/document-types.ts';
import { documentDay, documentValidity, expiredSentQuote } from '../documents/validity.ts';
import type { LaneRate } from '../pricing/lane-rates.ts';
import type { Product } from '../products/product.ts';
import type { Contact } from '../types.ts';
import { missingCustomer } from './customer-gaps.ts';
import {
  missingDimensions,
  missingHs,
  type ProductHealthFilter,
  productMatchesHealth,
} from './product-gaps.ts';

const DETAILS_SHOWN = 5;
const DAY_MS = 86_400_000;
const BACKUP_AGE_DAYS = 7;

export interface DataHealthInput {
  products: readonly Product[];
  contacts: readonly Pick<Contact, 'alias' | 'displayName' | 'phone' | 'company'>[];
  /** Without quotations that were settled or replaced: when they expire matters to nobody. */
  documents: readonly ListedDocument[];
  lanes: readonly Pick<LaneRate, 'validFrom' | 'validUntil'>[];
  /** Whether sea freight is part of what the business quotes. */
  usesOcean: boolean;
  lastBackupAt: string | null;
  /** False where no backup can be made, as in a browser. */
  backupAvailable?: boolean;
}

/** Where an issue is put right, and which records are shown there. */
export interface DataHealthAction {
  kind: 'products' | 'contacts' | 'documents' | 'lanes' | 'backup';
  filter?: string;
}

export interface DataHealthIssue {
  id: string;
  severity: 'serious' | 'advice';
  title: string;
  /** Of all that it is about; the details name the first few. */
  count: number;
  details: string[];
  action: DataHealthAction;
}

export interface DataHealthReport {
  checkedAt: string;
  issues: DataHealthIssue[];
  serious: number;
  advice: number;
  missingPhones: number;
  missingCompanies: number;
}

/** What will get in the way of a correct quotation. */
export function checkData(input: DataHealthInput, now: Date, zone = 'Asia/Shanghai'): DataHealthReport {
  const today = documentDay(now, zone);
  const issues = [
    ...productIssues(input.products),
    recordIssue('customers', 'advice', '客户资料还没填齐', 'contacts', customerGaps(input.contacts)),
    recordIssue(
      'expired-quotes',
      'serious',
      '已发送的报价已过期',
      'documents',
      expiries(input.documents, today),
    ),
    input.usesOcean && laneIssue(input.lanes, today),
    input.backupAvailable !== false && backupIssue(input.lastBackupAt, now, zone),
  ].filter((issue) => issue !== false);
  const countOf = (severity: DataHealthIssue['severity']) =>
    issues.filter((issue) => issue.severity === severity).length;
  return {
    checkedAt: now.toISOString(),
    issues,
    serious: countOf('serious'),
    advice: countOf('advice'),
    missingPhones: input.contacts.filter(({ phone }) => !phone.trim()).length,
    missingCompanies: input.contacts.filter(({ company }) => !company.trim()).length,
  };
}

function recordIssue(
  id: string,
  severity: DataHealthIssue['severity'],
  title: string,
  kind: DataHealthAction['kind'],
  details: string[],
): DataHealthIssue | false {
  const { length: count } = details;
  const shown = details.slice(0, DETAILS_SHOWN);
  return count > 0 && { id, severity, title, count, details: shown, action: { kind, filter: id } };
}

function productIssues(products: readonly Product[]) {
  const rules: [filter: ProductHealthFilter, title: string, lacks: (product: Product) => string[]][] = [
    ['hs', '产品还差 HS 编码或退税率', missingHs],
    ['dimensions', '产品还差重量或体积', missingDimensions],
    ['cost', '产品还没填含税成本', () => []],
  ];
  return rules.map(([filter, title, lacks]) => {
    const affected = products.filter((product) => productMatchesHealth(product, filter));
    const details = affected.map((product) =>
      [product.model || product.name, lacks(product).join('、')].filter(Boolean).join('：'),
    );
    return recordIssue(filter, 'serious', title, 'products', details);
  });
}

function customerGaps(contacts: DataHealthInput['contacts']): string[] {
  return contacts
    .filter((contact) => missingCustomer(contact).length > 0)
    .map((contact) => {
      const names = [contact.alias, contact.displayName, contact.phone].map((name) => name.trim());
      return `${names.find(Boolean) ?? '未命名联系人'}：缺${missingCustomer(contact).join('、')}`;
    });
}

function expiries(documents: readonly ListedDocument[], today: string): string[] {
  return documents
    .filter((document) => expiredSentQuote(document, today))
    .map((document) => {
      const days = -documentValidity(document, today).days;
      return `${document.number}：已过期 ${days} 天（${document.payload.validUntil} 到期）`;
    });
}

function laneIssue(lanes: DataHealthInput['lanes'], today: string): DataHealthIssue | false {
  if (lanes.some(({ validFrom, validUntil }) => validFrom <= today && today <= validUntil)) return false;
  const { length: count } = lanes;
  const expired = lanes.filter(({ validUntil }) => validUntil < today).length;
  const detail = `共 ${count} 条，当前有效 0 条；CIF / DDP 报价前请维护`;
  return {
    id: 'lanes',
    severity: 'advice',
    count,
    action: { kind: 'lanes' },
    title: count > 0 ? '海运运价没有可用的有效价' : '海运运价表为空',
    details: [count > 0 ? `${detail}（已过期 ${expired} 条）` : detail],
  };
}

function backupIssue(lastBackupAt: string | null, now: Date, zone: string): DataHealthIssue | false {
  const last = Date.parse(lastBackupAt ?? '');
  const age = (now.getTime() - last) / DAY_MS;
  if (age <= BACKUP_AGE_DAYS) return false;
  const time = () => new Date(last).toLocaleString('zh-CN', { timeZone: zone, hourCycle: 'h23' });
  const [title, detail] = Number.isNaN(last)
    ? ['从未备份', '成功备份 0 次']
    : [`已 ${Math.floor(age)} 天没有备份`, `上次备份：${time()}`];
  return {
    id: 'backup',
    severity: 'serious',
    title,
    count: 1,
    details: [detail],
    action: { kind: 'backup' },
  };
}
