import type { KnowledgeData } from '../../../shared/knowledge/knowledge-schema.ts';

export type KnowledgeKind = KnowledgeData['kind'];

export const kindLabels: Record<KnowledgeKind, string> = { term: '词条', sop: '场景 SOP', case: '案例' };

/** What an entry is about, in one or two lines. */
export function summaryOf(data: KnowledgeData): string {
  switch (data.kind) {
    case 'term':
      return data.short;
    case 'sop':
      return data.checklist.slice(0, 2).join(' · ');
    case 'case':
      return data.blocker;
  }
}
