import type { DraftPreference, DraftReference } from '../../../shared/ai-drafts/draft.ts';
import { calendarDay } from '../../../shared/calendar-day.ts';
import type { KnowledgeEntry } from '../../../shared/knowledge/knowledge.ts';
import { knowledgeLabel } from '../../../shared/knowledge/knowledge.ts';
import { containsPrivateKnowledge } from '../../../shared/knowledge/private-content.ts';
import type { Product } from '../../../shared/products/product.ts';
import { cutText } from '../../../shared/text.ts';
import type { DraftMessage } from '../../db/ai-drafts/draft-messages.ts';
import type { DraftQuotation } from '../../db/ai-drafts/draft-quotations.ts';
import type { SummaryBlock } from '../../db/ai-drafts/draft-summaries.ts';
import { draftSafeText, isPublicFact, publicFactText, safeText } from '../ai-models/text-safety.ts';
import type { DraftEvidence, DraftProduct } from './review.ts';

/** What a model may read, and nothing else: each field is named here. */

export type Redact = (text: string) => string;

export interface ProductFact extends DraftProduct {
  id: string;
}

const safeCut = (text: string, limit: number) => cutText(publicFactText(text), limit);

/** The first two products that a text is about, by model, name or the name of a specification. */
export function matchingProducts(products: readonly Product[], text: string): ProductFact[] {
  const said = text.toLowerCase();
  const isNamed = (name: string) => name.trim().length >= 2 && said.includes(name.toLowerCase());
  return products
    .filter(({ status }) => status !== 'archived')
    .filter(({ model, name, specs }) => [model, name, ...Object.keys(specs)].some(isNamed))
    .slice(0, 2)
    .map(productFact);
}

function productFact(product: Product): ProductFact {
  const specs = Object.entries(product.specs).filter(([name, value]) => isPublicFact(name, value));
  return {
    id: product.id,
    model: product.model,
    specifications: safeCut(product.specifications, 360),
    specs: Object.fromEntries(
      specs.slice(0, 6).map(([name, value]) => [safeCut(name, 30), safeCut(value, 80)]),
    ),
    tierPrices: product.tierPrices.slice(0, 3).map(({ quantity, unitPrice }) => ({
      quantity: cutText(draftSafeText(quantity), 40),
      unitPrice: cutText(draftSafeText(unitPrice), 60),
    })),
    leadTime: safeCut(product.leadTime, 120),
    certifications: safeCut(product.certifications, 120),
  };
}

/** A document's number stays whole: it names no person. */
export function draftEvidence(
  products: readonly ProductFact[],
  quotes: readonly DraftQuotation[],
  now: number,
  redact: Redact,
): DraftEvidence {
  return {
    today: calendarDay(new Date(now), 'UTC'),
    products: products.map((product) => ({
      model: redact(product.model),
      specifications: redact(product.specifications),
      specs: Object.fromEntries(
        Object.entries(product.specs).map(([name, value]) => [redact(name), redact(value)]),
      ),
      tierPrices: product.tierPrices.map(({ quantity, unitPrice }) => ({
        quantity: redact(quantity),
        unitPrice: redact(unitPrice),
      })),
      leadTime: redact(product.leadTime),
      certifications: redact(product.certifications),
    })),
    quotes: quotes.map((quote) => ({
      ...quote,
      lines: quote.lines.map((line) => ({ ...line, model: redact(line.model) })),
    })),
  };
}

export function messageItem(message: DraftMessage, redact: Redact) {
  return {
    speaker: message.direction === 'inbound' ? '客户' : '本人',
    time: message.occurred_at,
    type: message.message_type,
    text: redact(draftSafeText(message.body)),
  };
}

function knowledgeItem({ id, data }: KnowledgeEntry, redact: Redact) {
  const isCase = data.kind === 'case';
  const short = data.kind === 'term' ? data.short : isCase ? data.blocker : '';
  const lines = isCase ? data.reusableLines.slice(0, 2) : [];
  return {
    id,
    label: safeText(knowledgeLabel(data), redact),
    short: safeText(short, redact),
    reusableLines: lines.map((line) => cutText(safeText(line, redact), 160)),
  };
}

interface DraftFacts {
  preference: DraftPreference;
  summaries: readonly SummaryBlock[];
  messages: readonly DraftMessage[];
  evidence: DraftEvidence;
  entries: readonly KnowledgeEntry[];
}

/** What the model is told, with the sources that its answer may name. */
export function draftContext(facts: DraftFacts, redact: Redact) {
  const { preference, evidence } = facts;
  const knowledge = facts.entries
    .filter(({ data }) => !containsPrivateKnowledge(data))
    .map((entry) => knowledgeItem(entry, redact));
  const availableRefs: DraftReference[] = [
    ...evidence.products.map(({ model }) => ({ type: 'product' as const, label: model })),
    ...evidence.quotes.map(({ number }) => ({ type: 'quote' as const, label: number })),
    ...knowledge.map(({ id, label }) => ({ type: 'knowledge' as const, id, label })),
  ];
  return {
    customerLanguage: preference.language,
    bilingual: preference.bilingual,
    earlierSummaries: earlierSummaries(facts.summaries.slice(-2), redact),
    recent: facts.messages.map((message) => messageItem(message, redact)),
    products: evidence.products,
    quotes: evidence.quotes,
    knowledge,
    availableRefs,
  };
}

export function earlierSummaries(blocks: readonly SummaryBlock[], redact: Redact): string[] {
  return blocks.map(({ summary }) => cutText(safeText(summary, redact), 120));
}
