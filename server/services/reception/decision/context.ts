import { createHash } from 'node:crypto';
import { documentDay } from '../../../../shared/documents/validity.ts';
import { DomainError } from '../../../../shared/domain-error.ts';
import { knowledgeLabel } from '../../../../shared/knowledge/knowledge.ts';
import type { Product } from '../../../../shared/products/product.ts';
import { productImageId } from '../../../../shared/products/product-media.ts';
import {
  type BusinessAuthorization,
  canonicalReceptionUnit,
  type ReceptionUnit,
} from '../../../../shared/reception/business-records.ts';
import type { ReceptionJob } from '../../../../shared/reception/reception-records.ts';
import type { ReceptionSettings } from '../../../../shared/reception/settings-schema.ts';
import type { WorkbenchSettings } from '../../../../shared/settings/workbench-settings.ts';
import type { Message } from '../../../../shared/types.ts';
import type { KnowledgeRepository } from '../../../db/knowledge/knowledge-repository.ts';
import type { SentQuotation } from '../../../db/reception/context-rows.ts';
import type { ReceptionRepository } from '../../../db/reception/reception-repository.ts';
import type { Repository } from '../../../db/repository.ts';
import type { WorkbenchRepository } from '../../../db/settings/workbench-repository.ts';
import { redLinesOf } from '../../ai-models/red-lines.ts';
import {
  isPublicFact,
  publicFactText,
  receptionSafeSentences,
  receptionSafeText as safe,
  withTexts,
} from '../../ai-models/text-safety.ts';
import type { ProductImageStore } from '../../products/product-image-store.ts';
import type { CustomerLanguage } from '../../translation/customer-language.ts';
import { clientMessageIdOf } from '../job-keys.ts';
import {
  type AuthorizationContext,
  applicableAuthorizations,
  publicReceptionFacts,
} from './authorized-answers.ts';
import { receptionContextLedger, speakerOf } from './context-ledger.ts';
import { receptionProductOrder, referencedProduct } from './conversation-reading.ts';
import { relevantProducts, translatedWords } from './product-choice.ts';

const RECENT_MESSAGES = 18;
const MOST_QUOTES = 2;
const MOST_QUOTE_LINES = 3;
const SEARCHED_MESSAGES = 6;

export interface ContextNeeds {
  repository: Pick<Repository, 'receptionMessages' | 'getContact'>;
  workbench: Pick<WorkbenchRepository, 'getSettings' | 'listProducts'>;
  knowledge: Pick<KnowledgeRepository, 'search'>;
  productImages: Pick<ProductImageStore, 'read'>;
  requirements: Parameters<typeof receptionContextLedger>[0]['requirements'];
  store: ReceptionRepository;
  customerLanguage: CustomerLanguage;
  now: () => number;
}

export type ReceptionContext = Awaited<ReturnType<typeof buildReceptionContext>>;
export type ReceptionProductView = ReturnType<typeof productView>;
export type ReceptionQuoteView = ReturnType<typeof quoteView>;
type PublicFacts = ReturnType<typeof publicReceptionFacts>;

/**
 * All that a reply may rest on, read anew each time. Its digest tells whether a reply that was made earlier still holds:
 * everything in here counts, except what the job itself has written.
 */
export async function buildReceptionContext(needs: ContextNeeds, job: ReceptionJob) {
  const talk = await readTalk(needs, job);
  const { owner, place, day, messages, state, settings, previousSummary } = talk;
  const offer = await readOffer(needs, talk);
  const { products, quotes, imageAssets } = offer;
  const { identity, privacy } = await needs.workbench.getSettings(owner);
  const contact = await needs.repository.getContact(owner, place.contactId);
  const redLines = redLinesOf(privacy, offer.known, {
    said: [...messages.map(({ body }) => body), talk.translated].join('\n'),
    phone: contact?.phone,
  });
  const ownClientMessageId = clientMessageIdOf(job);
  const { summaries, ...ledger } = await receptionContextLedger(
    needs,
    { owner, ...place, customerId: contact?.customerId, ownClientMessageId },
    messages,
  );

  const authorizationContext = {
    accountId: place.accountId,
    conversationId: place.conversationId,
    now: talk.now,
    day,
    products,
    quotes,
    selectedProductId: offer.referenced,
    requiredQuantity: ledger.requiredQuantity,
  };
  const businessAuthorizations = allowedAuthorizations(settings, authorizationContext);
  const facts = {
    ...companyFacts(identity, settings),
    products,
    recentCatalogueProductIds: offer.catalogue,
    referencedProductId: offer.referenced,
    selectedProductId: state?.selectedProductId,
    approvedQuotes: quotes,
    publicFacts: offer.publicFacts,
    businessAuthorizations: businessAuthorizations.map(authorizationView),
    knowledge: offer.knowledge,
    prohibited: redLines.prohibited,
    allowQuotedPrices: settings.allowQuotedPrices,
  };
  const { language: usual } = settings;
  const told = usual === 'auto' ? await needs.customerLanguage(owner, place.conversationId) : usual;
  const language = told ?? 'en';
  return {
    contextHash: digestOf([
      messages.map(({ id, body, direction, messageType }) => [id, body, direction, messageType]),
      facts,
      ledger,
      [...imageAssets].map(([productId, { imageId }]) => [productId, imageId]).sort(),
      language,
    ]),
    previousSummary,
    translated: talk.translated,
    messages,
    facts,
    redLines,
    products,
    quotes,
    imageAssets,
    authorizationContext,
    businessAuthorizations,
    confirmed: ledger.confirmed,
    language,
    request: {
      language,
      providedFacts: facts,
      ...withTexts(
        {
          // They tell in other words what the messages say: a new one changes nothing.
          contextLedger: { ...ledger, summaries },
          previousSummary: safe(previousSummary),
          ...conversationView(messages),
        },
        redLines.hideContacts,
      ),
    },
  };
}

type Talk = Awaited<ReturnType<typeof readTalk>>;

/** The chat, with what is set and remembered for it. */
async function readTalk({ repository, store, now: clock }: ContextNeeds, job: ReceptionJob) {
  const { owner, accountId, conversationId, baseSummary, translated } = job;
  const chat = await store.chat(owner, conversationId);
  if (!chat) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在');
  const state = await store.state(owner, conversationId);
  const now = clock();
  const messages = await repository.receptionMessages(owner, conversationId);
  return {
    owner,
    place: { accountId, conversationId, contactId: chat.contactId },
    now,
    day: documentDay(new Date(now)),
    messages,
    translated: translated ?? translatedWords(messages.slice(-RECENT_MESSAGES)),
    state,
    settings: await store.settings(owner),
    previousSummary: baseSummary ?? state?.summary ?? '',
  };
}

/** What can be offered there, and which product the customer means. */
async function readOffer(needs: ContextNeeds, talk: Talk) {
  const { owner, place, day, messages, state, settings, previousSummary } = talk;
  const publicFacts = publicReceptionFacts(settings.publicFacts, day);
  const said = [...messages.slice(-RECENT_MESSAGES).map(({ body }) => body), previousSummary].join(' ');
  const known = await needs.workbench.listProducts(owner);
  const kept = relevantProducts(known, {
    text: `${said} ${settings.companyInfo}`,
    words: `${said} ${talk.translated}`,
  });
  const imageAssets = await mainImages(needs.productImages, owner, kept);
  const products = kept.map((product) => productView(product, publicFacts, imageAssets.has(product.id)));
  const catalogue = receptionProductOrder(products, messages, state?.catalogueProductIds);
  const sent = settings.allowQuotedPrices ? await needs.store.sentQuotations(owner, place) : [];
  return {
    known,
    publicFacts,
    products,
    imageAssets,
    catalogue,
    referenced: referencedProduct(products, catalogue, messages, state?.selectedProductId),
    quotes: validQuotes(sent, products, day),
    knowledge: await searchKnowledge(needs.knowledge, owner, messages),
  };
}

/** What the owner has written of the company. */
function companyFacts(
  { company, categories, markets, role, website }: WorkbenchSettings['identity'],
  { companyInfo, instructions }: ReceptionSettings,
) {
  return {
    companySourceId: 'company-info',
    company: {
      company: safe(company),
      categories: safe(categories),
      markets: markets.map((market) => safe(market)),
      role,
      website: safe(website),
    },
    companyInfo: receptionSafeSentences(companyInfo),
    instructions: receptionSafeSentences(instructions),
    legacyFactsValidity: '未声明有效期，仅供一般介绍，不能授权商业承诺',
  };
}

/** What the owner has authorized replies to promise here. */
function allowedAuthorizations(
  { authorizations, allowQuotedPrices }: ReceptionSettings,
  context: AuthorizationContext,
): BusinessAuthorization[] {
  return applicableAuthorizations(authorizations, context).filter(
    ({ kind }) => allowQuotedPrices || (kind !== 'price' && kind !== 'discount'),
  );
}

/** Where it holds and who approved it is nothing for the model. */
function authorizationView(authorization: BusinessAuthorization) {
  const { accountId: _, conversationId: _c, approvedBy: _b, approvedAt: _a, ...shown } = authorization;
  return { ...shown, certification: safe(shown.certification), source: safe(shown.source) };
}

type MainImages = Map<string, { imageId: string; bytes: Buffer }>;

async function mainImages(
  store: ContextNeeds['productImages'],
  owner: string,
  products: readonly Product[],
): Promise<MainImages> {
  const found: MainImages = new Map();
  for (const { id, images } of products) {
    const imageId = images.map(productImageId).find(Boolean);
    const bytes = imageId ? await store.read(owner, imageId) : null;
    if (imageId && bytes) found.set(id, { imageId, bytes });
  }
  return found;
}

/** What customers may know of a product: each field is named, and no price or cost is among them. */
function productView(product: Product, facts: PublicFacts, hasImage: boolean) {
  const told = (kind: string) =>
    facts
      .filter((fact) => fact.kind === kind && fact.productId === product.id)
      .map(({ content }) => content)
      .join('\n');
  const specs = Object.entries(product.specs).filter(
    ([name, value]) => isPublicFact(name, value) && safe(`${name}: ${value}`),
  );
  return {
    id: product.id,
    model: safe(product.model),
    name: safe(product.name),
    unit: canonicalReceptionUnit(product.unit),
    source: `product:${product.id}`,
    updatedAt: product.updatedAt,
    specifications: safe(publicFactText(product.specifications)),
    specs: Object.fromEntries(specs.map(([name, value]) => [safe(name), safe(value)])),
    moq: told('moq'),
    leadTime: '',
    certifications: told('certification'),
    packaging: safe(publicFactText(product.packaging)),
    tierPrices: [],
    hasImage,
  };
}

function quoteView({ number, status, currency, validUntil, lines }: SentQuotation) {
  return {
    number: safe(number),
    status,
    currency,
    validUntil,
    lines: lines.slice(0, MOST_QUOTE_LINES).map((line) => ({
      model: safe(line.model),
      incoterm: safe(line.incoterm),
      unitPrice: line.unitPrice,
      quantity: line.quantity,
      unit: canonicalReceptionUnit(line.unit ?? '') as ReceptionUnit | undefined,
    })),
  };
}

/** Those that still hold, and are all about products that the model knows. */
function validQuotes(
  sent: readonly SentQuotation[],
  products: readonly ReceptionProductView[],
  day: string,
): ReceptionQuoteView[] {
  const models = new Set(products.map(({ model }) => model));
  return sent
    .filter(({ validUntil, lines }) => validUntil >= day && lines.length > 0)
    .filter(({ lines }) => lines.every(({ model }) => models.has(safe(model))))
    .map(quoteView)
    .slice(0, MOST_QUOTES);
}

async function searchKnowledge(
  knowledge: ContextNeeds['knowledge'],
  owner: string,
  messages: readonly Message[],
) {
  const said = messages.slice(-SEARCHED_MESSAGES).map(({ body }) => body);
  const entries = await knowledge.search(owner, said.join(' '));
  return entries.map(({ id, data }) => {
    // It may name the customer in whose chat the owner learned this.
    const { source: _, ...told } = data;
    return { id, label: safe(knowledgeLabel(data)), data: withTexts(told, safe) };
  });
}

function conversationView(messages: readonly Message[]) {
  return {
    oldMessages: messages.slice(0, -RECENT_MESSAGES).map(messageView),
    conversation: messages
      .slice(-RECENT_MESSAGES)
      .map((message) => ({ ...messageView(message), type: message.messageType })),
  };
}

function messageView(message: Message) {
  return {
    id: message.id,
    at: message.occurredAt,
    speaker: speakerOf(message),
    text: safe(message.body),
  };
}

/** The same records in the same order give the same text: every object here is built by the lines above. */
function digestOf(parts: unknown[]): string {
  return createHash('sha256').update(JSON.stringify(parts)).digest('hex');
}
