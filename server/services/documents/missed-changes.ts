import type { ListedDocument, TradeDocument } from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import { latestRevisions } from '../../../shared/documents/quotation-family.ts';
import { compareDocuments } from '../../../shared/documents/version-comparison.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';

/**
 * Two windows may change the same version of a document: whoever saves last has never seen what the other one did. What the
 * customer got since was meant so.
 */
export async function missedChanges(
  documents: Pick<DocumentRepository, 'get' | 'listed'>,
  owner: string,
  document: TradeDocument,
): Promise<OutdatedFacts['missed']> {
  const family = await documents.listed(owner, { rootId: document.rootId });
  const [, ...origins] = originsOf(family, document.id);
  const settled = origins.find(({ status }) => status === 'sent') ?? origins.at(-1);
  const [unseen] = latestRevisions(
    family.filter(
      (one) =>
        one.status !== 'void' &&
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

const labelsOf = (older: TradeDocument, newer: TradeDocument) =>
  compareDocuments(older, newer).map(({ label }) => label);

/** The document and what it was made of, step by step. */
function originsOf(known: readonly ListedDocument[], id: string | null): ListedDocument[] {
  const document = known.find((one) => one.id === id);
  return document ? [document, ...originsOf(known, document.parentId)] : [];
}
