/*
 * Collects from the team's CRM what helps to answer one customer. The customer list comes first,
 * since the quote history needs the id of the matched row; quotes and knowledge are then fetched
 * side by side. Answers arrive as unknown data, and small readers turn them into short one-line
 * strings, finite numbers and lists of limited length. A failed request leaves its list empty and
 * adds its reason to the errors, while the rest goes on.
 */
import { phoneForms } from '../../../shared/contacts/chat-address.ts';
import { compareCodeUnits, cutText } from '../../../shared/text.ts';
import { type CrmClient, normalizePhone } from './crm-client.ts';

export const MAX_ACTIVITIES = 8;
export const MAX_QUOTES = 6;
export const MAX_KNOWLEDGE = 5;
/**
 * Applies where text() is called without a limit. A field with its own limit may be longer, as the
 * 600 characters of knowledge content are.
 */
export const MAX_FIELD_CHARS = 400;
const MAX_QUOTE_ITEMS = 8;
const MAX_QUERY_CHARS = 200;

/** What the team's CRM knows for one reply. What is missing has its reason in `errors`. */
export interface CrmContext {
  matchedBy: 'none' | 'phone' | 'name';
  customer: ReturnType<typeof customerBrief> | null;
  activities: ReturnType<typeof activityOf>[];
  quotes: ReturnType<typeof quoteOf>[];
  knowledge: ReturnType<typeof knowledgeOf>[];
  errors: string[];
}

interface CrmQuestion {
  phone?: string | null;
  displayName?: string | null;
  /** The customer's latest message. */
  query?: string | null;
}

type Fields = Record<string, unknown>;

export function emptyCrmContext(reason = ''): CrmContext {
  const errors = reason ? [reason] : [];
  return { matchedBy: 'none', customer: null, activities: [], quotes: [], knowledge: [], errors };
}

/** Never fails: a reply is written with whatever could be found. */
export async function buildCrmContext(
  client: CrmClient | undefined,
  owner: string,
  question: CrmQuestion,
): Promise<CrmContext> {
  if (!client) return emptyCrmContext('插件未接入 CRM 通道');
  if (!client.configured) return emptyCrmContext(client.unavailableReason);
  // Makes one request and turns any failure into a reason, so the promise does not reject and
  // Promise.all below cannot lose one answer to the failure of the other.
  const ask = async (
    path: string,
    query: Record<string, string | number>,
    list: string,
    failure: string,
  ): Promise<{ rows: Fields[]; errors: string[] }> => {
    try {
      // An answer of another shape, such as null or an object without this list, gives no rows and
      // no error.
      return { rows: rowsOf(fieldsOf(await client.getJson(owner, path, { query }))[list]), errors: [] };
    } catch (error) {
      return { rows: [], errors: [(error instanceof Error && error.message) || failure] };
    }
  };
  const nothing = { rows: [], errors: [] };

  const customers = await ask('/api/customers', { scope: 'mine' }, 'customers', '读取 CRM 客户列表失败');
  const match = findCustomer(customers.rows, question);
  const customer = match && customerBrief(match.row);
  const query = text(question.query, MAX_QUERY_CHARS);
  // A matched row without an id has no quotes to ask for, and a blank query nothing to search by.
  // Both then take the empty result without a request.
  const [quotes, knowledge] = await Promise.all([
    customer?.id
      ? ask(
          '/api/quote-history',
          { customerId: customer.id, pageSize: MAX_QUOTES },
          'records',
          '读取报价历史失败',
        )
      : nothing,
    query
      ? ask('/api/agent/knowledge/search', { query, limit: MAX_KNOWLEDGE }, 'hits', '知识检索失败')
      : nothing,
  ]);
  // Said only if the list could be read. After a failure, the customer may well be in it.
  const unmatched = match || customers.errors.length > 0 ? [] : [unmatchedReason(question)];
  // Blank entries go before the cut, so they use up no place. Activities are sorted newest first
  // by comparing their times as strings, which works for ISO times of one format and puts an empty
  // time last. Quotes and knowledge keep the order of the CRM and are cut again here, in case it
  // sends more than was asked for.
  return {
    matchedBy: match?.by ?? 'none',
    customer,
    activities: rowsOf(match?.row.activities)
      .map(activityOf)
      .filter(({ content }) => content)
      .sort((a, b) => compareCodeUnits(b.at, a.at))
      .slice(0, MAX_ACTIVITIES),
    quotes: quotes.rows
      .map(quoteOf)
      .filter(({ documentNumber, items }) => documentNumber || items.length > 0)
      .slice(0, MAX_QUOTES),
    knowledge: knowledge.rows
      .map(knowledgeOf)
      .filter(({ title, content }) => title || content)
      .slice(0, MAX_KNOWLEDGE),
    errors: [...customers.errors, ...unmatched, ...quotes.errors, ...knowledge.errors],
  };
}

/** The same number or the very same name. Nothing similar: no history is better than that of another customer. */
function findCustomer(
  customers: Fields[],
  { phone, displayName }: CrmQuestion,
): { by: 'phone' | 'name'; row: Fields } | null {
  // The team may have written the number as people dial it.
  const forms = phoneForms(normalizePhone(phone)).filter(Boolean);
  // Empty forms were removed above, because a row without a number normalizes to '' and would
  // match them. The field whatsapp counts only where whatsappPhone is blank, and among several
  // matches the first row wins.
  const byPhone = customers.find((row) =>
    forms.includes(normalizePhone(text(row.whatsappPhone) || text(row.whatsapp))),
  );
  if (byPhone) return { by: 'phone', row: byPhone };
  // A blank name stops here, or it would equal the blank contact of some row.
  const name = text(displayName, 120).toLowerCase();
  const byName =
    name &&
    customers.find(({ contact, company }) =>
      [text(contact, 120), text(company, 160)].some((known) => known.toLowerCase() === name),
    );
  return byName ? { by: 'name', row: byName } : null;
}

/**
 * A phone without a single digit counts as no phone.
 */
function unmatchedReason({ phone, displayName }: CrmQuestion): string {
  return normalizePhone(phone) || text(displayName)
    ? 'CRM 里没有匹配到这个客户的档案'
    : '现场对话里没有可用来认客户的号码或名字';
}

/**
 * Fields are picked by name, so whatever else the CRM sends stays out of the context. A missing
 * one becomes '' or 0.
 */
function customerBrief(row: Fields) {
  return {
    id: text(row.id, 64),
    company: text(row.company, 120),
    contact: text(row.contact, 80),
    country: text(row.country, 80),
    stage: text(row.stage, 40),
    pipelineStage: text(row.pipelineStage, 40),
    grade: text(row.grade, 8),
    ownerName: text(row.ownerName, 60),
    lifecycleStatus: text(row.lifecycleStatus, 20),
    lastActivityAt: text(row.lastActivityAt, 40),
    pipelineAmount: number(row.pipelineAmount),
    activeDealCount: number(row.activeDealCount),
    wonDealCount: number(row.wonDealCount),
  };
}

function activityOf(row: Fields) {
  return {
    type: text(row.type, 30),
    content: text(row.content),
    at: text(row.createdAt, 40),
    operator: text(row.operatorName, 60),
  };
}

/**
 * Items are cut to eight before the blank ones drop out, so fewer can remain. Pump with model P2
 * reads "Pump / P2", and Hose without a model just "Hose".
 */
function quoteOf(row: Fields) {
  return {
    documentNumber: text(row.documentNumber, 60),
    documentType: text(row.documentType, 40),
    totalAmount: number(row.totalAmount),
    currency: text(row.currency, 8),
    quotedAt: text(row.quotedAt, 40),
    items: rowsOf(row.items)
      .slice(0, MAX_QUOTE_ITEMS)
      .map(({ product, model }) => [text(product, 80), text(model, 60)].filter(Boolean).join(' / '))
      .filter(Boolean),
  };
}

/**
 * The score is rounded to two decimals: 0.8765 becomes 87.65, then 88, then 0.88.
 */
function knowledgeOf({ document, score }: Fields) {
  const { title, module, summary, content } = fieldsOf(document);
  return {
    title: text(title, 160),
    module: text(module, 60),
    summary: text(summary, 300),
    content: text(content, 600),
    score: Math.round(number(score) * 100) / 100,
  };
}

function fieldsOf(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}

/**
 * Entries that are no objects become empty ones instead of throwing when their fields are read.
 */
function rowsOf(value: unknown): Fields[] {
  return Array.isArray(value) ? value.map(fieldsOf) : [];
}

/** On one line, so that nothing from outside starts a line of its own in a prompt. */
function text(value: unknown, limit = MAX_FIELD_CHARS): string {
  return cutText(
    String(value ?? '')
      .replace(/\s+/g, ' ')
      .trim(),
    limit,
  );
}

/**
 * Accepts numbers sent as strings, so '1250.5' gives 1250.5. What is missing or unreadable counts
 * as 0, as does an infinite value.
 */
function number(value: unknown): number {
  const amount = Number(value);
  return Number.isFinite(amount) ? amount : 0;
}
