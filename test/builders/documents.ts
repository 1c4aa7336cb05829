import { randomUUID } from 'node:crypto';
import { channelAccounts } from '../../server/db/accounts/channel-accounts.ts';
import type { DocumentCreateContext } from '../../server/db/documents/document-families.ts';
import { documentRepository } from '../../server/db/documents/document-repository.ts';
import type { DocumentDetails } from '../../server/db/documents/document-rows.ts';
import type { Database } from '../../server/db/engine/database.ts';
import type { DocumentLine, DocumentPayload } from '../../shared/documents/document-payload.ts';
import type { DocumentType } from '../../shared/documents/document-types.ts';
import type { Conversation } from '../../shared/types.ts';
import { buildOpenChat } from './send-queue.ts';

/** 1,000 units at 1.25, in 20 cartons. */
export function buildDocumentLine(line: Partial<DocumentLine> = {}): DocumentLine {
  return {
    productId: null,
    model: 'A100',
    name: 'Steel bottle',
    specifications: '500 ml',
    quantity: 1000,
    unit: 'pcs',
    incoterm: 'FOB',
    unitPrice: 1.25,
    subtotal: 1250,
    cartonQty: 50,
    cartonSize: '60 x 40 x 30 cm',
    cartonWeight: 12,
    cbm: 0.072,
    unitsPer20GP: 19_000,
    unitsPer40HQ: 47_000,
    cartons: 20,
    netWeight: 200,
    grossWeight: 240,
    totalCbm: 1.44,
    mainImage: '',
    quantityPrices: [],
    lineLevelHsCode: '',
    ...line,
  };
}

/** In English and dollars, with nothing missing that an invoice needs. */
export function buildDocumentPayload(payload: Partial<DocumentPayload> = {}): DocumentPayload {
  return {
    language: 'en',
    currency: 'USD',
    issueDate: '2026-07-01',
    validUntil: '2026-07-16',
    seller: { name: 'Acme Export', address: '1 Harbour Road, Ningbo', contact: 'sales@acme.example' },
    buyer: { name: 'Lima Import', address: 'Lima', contact: '' },
    lines: [buildDocumentLine()],
    total: 1250,
    totalCartons: 20,
    totalCbm: 1.44,
    payment: '30% T/T deposit, 70% before shipment',
    shipment: 'By sea',
    loadingPort: 'Ningbo',
    destination: 'Callao',
    marks: '',
    bankName: 'Bank of Ningbo',
    bankAccount: '1234 5678',
    swift: 'BKNBCN2N',
    shippingTerms: '',
    dispute: '',
    settlementInstructions: '',
    freightStatement: '',
    showQuantityPrices: true,
    countryOfOrigin: 'China',
    buyerReference: '',
    leadTime: '30 days',
    ...payload,
  };
}

/** A customer of an owner of their own, and how documents for them are made. */
export async function buildDocumentCustomer(database: Database, given?: Conversation) {
  const conversation = given ?? (await buildOpenChat(database));
  const account = await channelAccounts.accountOfAnyOwner(database, conversation.accountId);
  const owner = account?.ownerUserId ?? '';
  const documents = documentRepository(database);
  const context = {
    accountId: conversation.accountId,
    contactId: conversation.contactId,
    conversationId: conversation.id,
  };
  const create = (
    type: DocumentType = 'QUOTATION',
    payload: Partial<DocumentPayload> = {},
    more: Partial<DocumentCreateContext> = {},
    details: DocumentDetails = {},
  ) =>
    documents.create(
      owner,
      type,
      buildDocumentPayload(payload),
      { ...context, ...(type !== 'QUOTATION' && { quoteId: randomUUID() }), ...more },
      details,
    );
  return { owner, documents, conversation, context, create };
}
