import { z } from 'zod';

// What the knowledge base holds: terms, working steps of a trade stage (SOPs) and practice cases.

const knowledgeCategories = ['术语', '单证', '条款', '物流', '支付', '合规'] as const;
export const knowledgeStages = [
  '询盘',
  '报价',
  '打样',
  '订单',
  '生产',
  '验货',
  '出运',
  '收汇',
  '售后',
] as const;

const text = (limit: number) => z.string().trim().min(1).max(limit);
const lines = z.array(text(300)).max(12);

const sourceSchema = z.strictObject({
  author: z.string().trim().max(200),
  title: text(300),
  url: z.string().trim().refine(isEmptyOrWebAddress, '来源需为 HTTP(S) 链接'),
});

function isEmptyOrWebAddress(value: string): boolean {
  return value === '' || (value.length <= 2000 && /^https?:\/\//i.test(value) && URL.canParse(value));
}

const termSchema = z.strictObject({
  kind: z.literal('term'),
  term: text(120),
  termZh: text(120),
  category: z.enum(knowledgeCategories),
  short: text(40),
  detail: text(300),
  related: z.array(text(120)).max(15),
  source: sourceSchema,
});

const sopSchema = z.strictObject({
  kind: z.literal('sop'),
  stage: z.enum(knowledgeStages),
  title: text(120),
  customerMayAsk: lines,
  youShouldAsk: lines,
  pitfalls: lines,
  checklist: lines,
  source: sourceSchema,
});

const caseSchema = z.strictObject({
  kind: z.literal('case'),
  scene: text(120),
  customerSay: text(500),
  blocker: text(300),
  response: text(600),
  result: z.enum(['成', '败', '未知']),
  reusableLines: lines,
  source: sourceSchema,
});

export const knowledgeDataSchema = z.discriminatedUnion('kind', [termSchema, sopSchema, caseSchema]);
export const knowledgeTagsSchema = z.array(text(40)).max(20);

export const knowledgeInputSchema = z.strictObject({
  data: knowledgeDataSchema,
  active: z.boolean().default(true),
  favorite: z.boolean().default(false),
  reviewStatus: z.enum(['pending', 'confirmed']).optional(),
  tags: knowledgeTagsSchema.optional(),
});

export type KnowledgeSource = z.infer<typeof sourceSchema>;
export type KnowledgeTerm = z.infer<typeof termSchema>;
export type KnowledgeSop = z.infer<typeof sopSchema>;
export type KnowledgeCase = z.infer<typeof caseSchema>;
export type KnowledgeData = z.infer<typeof knowledgeDataSchema>;

/** Where an adopted draft sentence came from. */
export interface KnowledgeCaptureSource {
  customer: string;
  conversationId: string;
  runId: string;
  products: { id: string; model: string }[];
  quoteNumbers: string[];
  captureId: string;
  capturedAt: string;
}

export interface KnowledgeReview {
  /** A pending entry waits to be sorted: it is listed, but neither searched nor matched. */
  status: 'pending' | 'confirmed';
  tags: string[];
  captureCount: number;
  /** Counted at every read, never stored. */
  referenceCount: number;
  sources: KnowledgeCaptureSource[];
}

export interface KnowledgeEntry {
  id: string;
  /** The shared entry that this owner's copy stands for. */
  baseId: string | null;
  /** Belongs to no owner. */
  shared: boolean;
  active: boolean;
  favorite: boolean;
  data: KnowledgeData;
  review: KnowledgeReview;
  createdAt: string;
  updatedAt: string;
}

export function emptyKnowledgeReview(): KnowledgeReview {
  return { status: 'confirmed', tags: [], captureCount: 0, referenceCount: 0, sources: [] };
}

export function knowledgeLabel(data: KnowledgeData): string {
  switch (data.kind) {
    case 'term':
      return `${data.term} · ${data.termZh}`;
    case 'sop':
      return data.title;
    case 'case':
      return data.scene;
  }
}

/** The entry's main conclusion: what a newly captured sentence is compared and merged with. */
export function knowledgeContent(data: KnowledgeData): string {
  switch (data.kind) {
    case 'term':
      return data.detail;
    case 'sop':
      return data.checklist.join(' ');
    case 'case':
      return data.reusableLines[0] || data.response;
  }
}

/** Equal for entries that say the same, whatever their order of fields, surrounding blanks or Unicode composition. */
export function knowledgeFingerprint(data: KnowledgeData): string {
  return JSON.stringify(data, (_name, value: unknown) => {
    if (typeof value === 'string') return value.normalize('NFC').trim();
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return value;
    return Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)));
  });
}

type MatchableEntry = Pick<KnowledgeEntry, 'active' | 'data'> & { review?: Pick<KnowledgeReview, 'status'> };

/** The first glossary terms, in the given order, that the text names. */
export function matchKnowledgeTerms<Entry extends MatchableEntry>(
  entries: readonly Entry[],
  text: string,
  limit = 3,
): Entry[] {
  const searched = text.toLowerCase();
  const found: Entry[] = [];
  for (const entry of entries) {
    if (found.length >= limit) break;
    const { active, data, review } = entry;
    if (!active || review?.status === 'pending' || data.kind !== 'term') continue;
    if ([data.term, data.termZh, ...data.related].some((key) => names(searched, key))) found.push(entry);
  }
  return found;
}

function names(text: string, term: string): boolean {
  const key = term.trim().toLowerCase();
  if (key.length < 2) return false;
  // A Latin term stands by itself, so that CO is not found in "company"; Chinese has no blanks between words.
  const latin = /^[a-z0-9/. -]+$/.test(key);
  for (let start = text.indexOf(key); start >= 0; start = text.indexOf(key, start + key.length)) {
    const beside = `${text[start - 1] ?? ''}${text[start + key.length] ?? ''}`;
    if (!latin || !/[a-z0-9]/.test(beside)) return true;
  }
  return false;
}
