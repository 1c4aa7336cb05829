import { correctedNumber, isAddressOf } from '../../../shared/contacts/chat-address.ts';
import { readOnlyNote } from '../../../shared/conversations/read-only-chat.ts';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import {
  hasPrices,
  type ListedDocument,
  type TradeDocument,
} from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts, PresentSeller } from '../../../shared/documents/outdated-facts.ts';
import { isSoldAtFactory } from '../../../shared/documents/printed-destination.ts';
import { latestRevisions } from '../../../shared/documents/quotation-family.ts';
import { leadsToSupplier } from '../../../shared/documents/supplier-place.ts';
import type { BusinessPricing } from '../../../shared/settings/workbench-settings.ts';
import { siteOf } from '../../../shared/text.ts';
import type { DocumentRepository } from '../../db/documents/document-repository.ts';
import type { Repository } from '../../db/repository.ts';
import { tellsOfSupplier } from '../products/supplier-traces.ts';
import { withOpenBuyer } from './customer-buyer.ts';
import { missedChanges, originsOf } from './missed-changes.ts';
import { type CostNeeds, pricesBelowCost } from './prices-below-cost.ts';
import { sellerOf } from './quotation-terms.ts';

export interface OutdatedFactsNeeds extends CostNeeds {
  documents: Pick<
    DocumentRepository,
    'raw' | 'get' | 'listed' | 'settings' | 'correctedBuyer' | 'formerNames'
  >;
  repository: Pick<Repository, 'getConversation' | 'getContact' | 'isAddressOfAnother'>;
}

/**
 * What is no longer true in a document, asked right before it leaves: copies, renewals and invoices carry on what once
 * was right. It forbids nothing.
 */
export async function outdatedFacts(
  needs: OutdatedFactsNeeds,
  owner: string,
  id: string,
): Promise<OutdatedFacts> {
  const { documents, workbench } = needs;
  const stored = await documents.raw(owner, id);
  const { document } = stored;
  const open = await withOpenBuyer(needs, owner, stored);
  const { business, identity } = await workbench.getSettings(owner);
  const defaults = await documents.settings(owner);
  const { validityDays } = defaults;
  const family = await documents.listed(owner, { rootId: document.rootId });
  const newer = newerVersion(family, document);
  const known = await readBefore(documents, owner, document);
  const own = [document.payload.seller.name, identity.company, siteOf(identity.website) ?? ''];
  return {
    newer: newer && (await documents.get(owner, newer.id)),
    missed: newer ? null : await missedChanges(documents, owner, document, family),
    phone: await presentPhone(needs.repository, owner, document),
    buyer: open === stored ? null : open.document.payload.buyer,
    supplierPlace: await supplierPlace(needs, owner, document, business, known),
    supplierTraces: supplierTraces(document, own, known),
    prices: await pricesBelowCost(needs, owner, stored, { business, validityDays }),
    present: presentSeller(document, { ...defaults, seller: sellerOf(defaults, identity) }),
  };
}

function newerVersion(family: readonly ListedDocument[], { revision }: TradeDocument): ListedDocument | null {
  const [latest] = latestRevisions(family.filter(({ status }) => status !== 'void'));
  return latest && latest.revision > revision ? latest : null;
}

/** Nothing for a customer who has written in the chat, and can still be answered there. */
async function presentPhone(
  repository: OutdatedFactsNeeds['repository'],
  owner: string,
  { conversationId, contactId }: TradeDocument,
): Promise<string | null> {
  const chat = await repository.getConversation(owner, conversationId);
  const contact = await repository.getContact(owner, contactId);
  // The owner may have deleted the chat.
  if (!chat || !contact?.phone) return contact?.phone || null;
  if (isAddressOf(chat.providerConversationId, contact.phone)) return null;
  const isClosed = readOnlyNote(chat) || (await repository.isAddressOfAnother(chat));
  return isClosed || correctedNumber(chat, contact.phone) ? contact.phone : null;
}

/** The last paper before this one that the customer has: what it told them is asked once. */
async function readBefore(
  documents: OutdatedFactsNeeds['documents'],
  owner: string,
  { parentId, conversationId }: TradeDocument,
): Promise<DocumentPayload | undefined> {
  const origins = originsOf(await documents.listed(owner, { conversationId }), parentId);
  const read = origins.find(({ status }) => status === 'sent');
  return read && (await documents.get(owner, read.id)).payload;
}

async function supplierPlace(
  { workbench }: OutdatedFactsNeeds,
  owner: string,
  { payload }: TradeDocument,
  { origins }: BusinessPricing,
  known: DocumentPayload | undefined,
): Promise<string | null> {
  const { lines, destination, seller } = payload;
  if (!destination || destination === known?.destination || !isSoldAtFactory(lines)) return null;
  const ids = new Set(lines.flatMap(({ productId }) => productId ?? []));
  const products = await Promise.all(Array.from(ids, (id) => workbench.getProduct(owner, id)));
  const places = {
    origins: products.flatMap((product) => product?.default_origin ?? []),
    ownPlaces: [seller.address, ...origins.map(({ address }) => address)],
  };
  return leadsToSupplier(destination, places) ? destination : null;
}

function supplierTraces(
  { payload }: TradeDocument,
  own: readonly string[],
  known: DocumentPayload | undefined,
): string | null {
  const read = new Set(known?.lines.map(({ specifications }) => specifications));
  const telling = payload.lines.filter(
    ({ specifications }) => !read.has(specifications) && tellsOfSupplier(specifications, own),
  );
  return telling.map(({ model, name }) => model || name).join('、') || null;
}

/** Only where both say something: what an owner never set says nothing against a document. */
function presentSeller({ type, payload }: TradeDocument, defaults: DocumentSettings): PresentSeller {
  const { seller, bankName, bankAccount, swift } = defaults;
  const present: PresentSeller = {};
  if (isOther(payload.seller, seller, ['name', 'address'])) {
    present.seller = {
      name: seller.name || payload.seller.name,
      address: seller.address || payload.seller.address,
      // Who is asked may be another one for each deal.
      contact: payload.seller.contact,
    };
  }
  // One account: the code of the former bank must not stay with the new number.
  if (hasPrices(type) && isOther(payload, defaults, ['bankName', 'bankAccount', 'swift'])) {
    Object.assign(present, { bankName, bankAccount, swift });
  }
  return present;
}

function isOther<Field extends string>(
  said: { [Name in Field]: string },
  present: { [Name in Field]: string },
  fields: readonly Field[],
): boolean {
  return fields.some((field) => said[field] && present[field] && said[field] !== present[field]);
}
