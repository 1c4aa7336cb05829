import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import {
  isFormal,
  type ListedDocument,
  type TradeDocument,
} from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import { latestRevisions, lineIdentity } from '../../../shared/documents/quotation-family.ts';
import { compareDocuments } from '../../../shared/documents/version-comparison.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';

type Documents = Pick<DocumentRepository, 'get' | 'listed'>;
type Missed = OutdatedFacts['missed'];

/** `family`: all versions of the document. */
export const missedChanges = async (
  documents: Documents,
  owner: string,
  document: TradeDocument,
  family: readonly ListedDocument[],
) =>
  (await unseenVersion(documents, owner, document, family)) ?? (await laterPrice(documents, owner, document));

/**
 * Two windows may change the same version of a document: whoever saves last has never seen what the other one did. What the
 * customer got since was meant so.
 */
async function unseenVersion(
  documents: Documents,
  owner: string,
  document: TradeDocument,
  family: readonly ListedDocument[],
): Promise<Missed> {
  const [, ...origins] = originsOf(family, document.id);
  const settled = origins.find(({ status }) => status === 'sent') ?? origins.at(-1);
  const [unseen] = latestRevisions(
    family.filter(
      (one) =>
        one.status !== 'void' &&
        // One that was priced anew is another offer.
        one.quoteId === document.quoteId &&
        one.revision > (settled?.revision ?? document.revision) &&
        one.revision < document.revision &&
        !origins.includes(one),
    ),
  );
  const common = origins.find(({ revision }) => unseen && revision < unseen.revision);
  if (!unseen || !common) return null;
  const version = await documents.get(owner, unseen.id);
  const changed = labelsOf(await documents.get(owner, common.id), version);
  const changes = labelsOf(version, document).filter((label) => changed.includes(label));
  return changes.length > 0 ? { version, changes } : null;
}

/**
 * An invoice may come of a quotation whose price was bargained down since, and a contract of such an invoice. Another quantity or
 * way is another offer, and what follows an invoice that the customer has keeps to that.
 */
async function laterPrice(documents: Documents, owner: string, document: TradeDocument): Promise<Missed> {
  const { id, type, contactId, payload } = document;
  if (!isFormal(type)) return null;
  const known = await documents.listed(owner, { contactId });
  const [, ...origins] = originsOf(known, id);
  const latestSent = latestRevisions(known.filter(({ status }) => status === 'sent'));
  const sentOf = ({ rootId }: ListedDocument) => latestSent.find((one) => one.rootId === rootId);
  const source = origins.find((one) => one.type === 'QUOTATION' || sentOf(one));
  const sent = source && sentOf(source);
  if (!sent || sent.revision <= source.revision) return null;
  const version = await documents.get(owner, sent.id);
  const order = ({ currency, destination, lines }: DocumentPayload) => [
    currency,
    destination,
    ...lines.map((line) => `${lineIdentity(line)} ${line.quantity} ${line.incoterm}`),
  ];
  const prices = ({ lines }: DocumentPayload) => lines.map(({ unitPrice }) => unitPrice);
  const isSame = (said: typeof order | typeof prices) => `${said(payload)}` === `${said(version.payload)}`;
  return isSame(order) && !isSame(prices) ? { version, changes: ['单价'] } : null;
}

const labelsOf = (older: TradeDocument, newer: TradeDocument) =>
  compareDocuments(older, newer).map(({ label }) => label);

/** The document and what it was made of, step by step. */
export function originsOf(known: readonly ListedDocument[], id: string | null): ListedDocument[] {
  const document = known.find((one) => one.id === id);
  return document ? [document, ...originsOf(known, document.parentId)] : [];
}
