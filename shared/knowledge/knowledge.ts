import type { KnowledgeData } from './knowledge-schema.ts';

// What the knowledge base holds: terms, working steps of a trade stage (SOPs) and practice cases. Its schemas stand in a
// file of their own, which the chat does not load.

export const knowledgeKinds = ['term', 'sop', 'case'] as const;
export const knowledgeCategories = ['术语', '单证', '条款', '物流', '支付', '合规'] as const;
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
export const knowledgeResults = ['成', '败', '未知'] as const;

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

/** What became of an adopted draft: counted on an entry that says the same, or a new entry. */
export interface KnowledgeCapture {
  captureId: string;
  entryId: string;
  content: string;
  merged: boolean;
}

export interface StoredCapture {
  content: string;
  /** All that was adopted. */
  originalText: string;
  source: KnowledgeCaptureSource;
  merged: boolean;
}

export const knowledgeBatchActions = ['tags', 'merge', 'delete', 'confirm'] as const;

export interface KnowledgeBatch {
  ids: string[];
  action: (typeof knowledgeBatchActions)[number];
  tags: string[];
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

/** Whether the entry says this anywhere, in its tags too; the text is in lower case. */
export function knowledgeSays(
  { data, review }: Pick<KnowledgeEntry, 'data' | 'review'>,
  text: string,
): boolean {
  const { kind: _, source, ...said } = data;
  const texts = [...Object.values(said), ...Object.values(source), review.tags].flat();
  return texts.some((one) => one.toLowerCase().includes(text));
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
