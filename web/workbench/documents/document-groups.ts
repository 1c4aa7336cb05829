import type { ListedDocument } from '../../../shared/documents/document-types.ts';
import { latestRevisions } from '../../../shared/documents/quotation-family.ts';
import { documentDay, documentValidity } from '../../../shared/documents/validity.ts';
import type { BuyerLabel } from './use-buyer-label.ts';

const groupNames = ['草稿', '已发送', '即将到期', '已过期', '其他'] as const;

interface DocumentGroup {
  name: string;
  documents: ListedDocument[];
}

/** By what has to be done with them; empty groups are left out. A filter may hide later versions, which `all` has. */
export function documentGroups(
  documents: readonly ListedDocument[],
  isDeletedView: boolean,
  all: readonly ListedDocument[] = [],
): DocumentGroup[] {
  const today = documentDay();
  const versions = [...documents, ...all].filter(({ status }) => status !== 'void');
  const latest = new Map(latestRevisions(versions).map(({ rootId, revision }) => [rootId, revision]));
  const nameOf = (document: ListedDocument) => {
    if (isDeletedView) return '已删除';
    // Nobody waits for a draft that has a newer version.
    const isReplaced = document.status === 'draft' && document.revision < (latest.get(document.rootId) ?? 0);
    return isReplaced ? '其他' : groupOf(document, today);
  };
  const grouped = Map.groupBy(documents, nameOf);
  return ['已删除', ...groupNames].flatMap((name) => {
    const members = grouped.get(name);
    return members ? [{ name, documents: members }] : [];
  });
}

function groupOf(document: ListedDocument, today: string): string {
  const { status } = document;
  if (status === 'void' || status === 'failed' || status === 'sending') return '其他';
  const { expired, expiring } = documentValidity(document, today);
  if (expired) return '已过期';
  if (expiring) return '即将到期';
  return status === 'sent' ? '已发送' : '草稿';
}

/** The customers of the documents, the newest first, each by the oldest name that a document has for them. */
export function documentCustomers(
  documents: readonly ListedDocument[],
  labelOf: BuyerLabel,
): [contactId: string, name: string][] {
  const named = documents.filter(({ payload }) => payload.buyer.name);
  return [...new Map([...documents, ...named].map((document) => [document.contactId, labelOf(document)]))];
}
