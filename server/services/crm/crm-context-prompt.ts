/*
 * Puts a gathered CRM context into words for a language model, once as system prompt lines and
 * once as an object for the user message. Both forms share the same test for emptiness and then
 * give an empty list or null, so a caller can leave the part out. The context is only read, and
 * its lists keep the order in which they come.
 */
import type { CrmContext } from './crm-context.ts';

/** For the system prompt: what is known, and that nothing else may be claimed. */
export function crmContextSystemLines(context: CrmContext): string[] {
  if (isEmpty(context)) return [];
  const { knowledge } = context;
  return [
    'Customer facts retrieved from the team CRM and knowledge base (this is the ONLY customer history you may rely on):',
    ...customerLines(context),
    ...titled(
      '- Knowledge base excerpts that may answer the question:',
      knowledge.map(({ title, summary, content }) => `${title}: ${summary || content}`),
    ),
    'Quote figures and shipment details above are history, not offers: never restate them as a new commitment',
    'and never turn a past price into a current one. If the answer is not in the facts above, say you will confirm.',
  ];
}

/** For the user message. Scores and reasons stay out of it. */
export function crmContextPayload(context: CrmContext) {
  // The customer brief goes in whole, while the lists are reduced field by field. An amount
  // without a currency is trimmed, so 3 and '' give "3".
  if (isEmpty(context)) return null;
  const { matchedBy, customer, activities, quotes, knowledge } = context;
  return {
    matchedBy,
    customer,
    recentFollowUps: activities.map(({ at, type, content }) => ({ at, type, content })),
    quoteHistory: quotes.map((quote) => ({
      at: quote.quotedAt,
      document: [quote.documentType, quote.documentNumber].filter(Boolean).join(' '),
      amount: `${quote.totalAmount} ${quote.currency}`.trim(),
      items: quote.items,
    })),
    knowledge: knowledge.map(({ title, module, summary, content }) => ({
      title,
      module,
      content: summary || content,
    })),
  };
}

/**
 * Knowledge alone is enough to go on. With no match but one excerpt, the prompt still gets its
 * lines, including the warning that no record was found.
 */
function isEmpty({ matchedBy, knowledge }: CrmContext): boolean {
  return matchedBy === 'none' && knowledge.length === 0;
}

function customerLines({ customer, activities, quotes }: CrmContext): string[] {
  if (!customer) {
    return ['- No CRM record matched this contact: do NOT invent any order, quote, deadline or commitment.'];
  }
  const { company, contact, country, stage, grade, pipelineStage } = customer;
  const { activeDealCount, wonDealCount } = customer;
  const known = [
    company || '(no company)',
    contact && `contact ${contact}`,
    country,
    stage && `stage ${stage}`,
    grade && `grade ${grade}`,
  ];
  // Left out when both counts are 0. With 0 active, 2 won and no pipeline stage it reads "0 active
  // (unknown stage), 2 won".
  const deals = `${activeDealCount} active (${pipelineStage || 'unknown stage'}), ${wonDealCount} won`;
  return [
    `- Matched CRM record: ${known.filter(Boolean).join(', ')}`,
    ...(activeDealCount || wonDealCount ? [`- Deals: ${deals}`] : []),
    ...titled(
      '- Recent follow-ups (newest first):',
      activities.map(({ at, type, content }) => `${at.slice(0, 10)} [${type || 'note'}] ${content}`),
    ),
    ...titled(
      '- Quote history (the customer may refer to these):',
      quotes.map(({ quotedAt, documentType, documentNumber, totalAmount, currency, items }) => {
        // The first ten characters of an ISO time are its date.
        const quote = `${quotedAt.slice(0, 10)} ${documentType || 'quote'} ${documentNumber} ${totalAmount} ${currency}`;
        return items.length > 0 ? `${quote} — ${items.join('; ')}` : quote;
      }),
    ),
  ];
}

/**
 * The title goes away together with its items, so the model never sees a heading with nothing
 * under it.
 */
function titled(title: string, items: string[]): string[] {
  return items.length > 0 ? [title, ...items.map((item) => `  - ${item}`)] : [];
}
