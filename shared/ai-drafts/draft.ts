/** Reply drafts as the chat shows them. What checks them stands in `draft-schema.ts`, which the chat doesn't load. */

/** How long one generation may take. */
export const AI_DRAFT_TIMEOUT_MS = 45_000;
/** From then on a run counts as abandoned; later than the limit, so that nobody takes over one that may still finish. */
export const AI_DRAFT_STALE_MS = AI_DRAFT_TIMEOUT_MS + 15_000;

export const draftStages = ['询盘', '比价', '议价', '待付款', '售后', '其他'] as const;

export interface DraftPreference {
  /** Such as "en"; Chinese is "zh-CN". */
  language: string;
  /** Whether the user sees a Chinese counterpart. */
  bilingual: boolean;
}

export type DraftTone = 'steady' | 'push';

export interface ReplyDraft<Tone extends DraftTone = DraftTone> {
  tone: Tone;
  text: string;
  note: string;
}

export interface DraftReference {
  type: 'product' | 'quote' | 'knowledge';
  label: string;
  /** The entry's, for knowledge. */
  id?: string | undefined;
}

export interface DraftResult {
  stage: (typeof draftStages)[number];
  stageReason: string;
  concern: string;
  /** What is still to be asked. */
  missing: string[];
  drafts: [ReplyDraft<'steady'>, ReplyDraft<'push'>];
  refs: DraftReference[];
}

export interface AiDraftSnapshot {
  preference: DraftPreference;
  runId: string | null;
  status: 'idle' | 'running' | 'completed' | 'failed' | 'cancelled';
  /** Only of a completed run that still fits the chat. */
  result: DraftResult | null;
  /** When the run began. */
  generatedAt: string | null;
  error: string | null;
  /** The customer has written twice and waits for more than two hours. */
  reminder: boolean;
  matchedProductIds: string[];
}

/** Of the last seven days. */
export interface AiDraftStats {
  generated: number;
  adopted: number;
  /** In percent. */
  adoptionRate: number;
  averageSeconds: number;
}
