import type { DraftResult } from '../../../shared/ai-drafts/draft.ts';
import { draftResultSchema } from '../../../shared/ai-drafts/draft-schema.ts';
import { DomainError } from '../../../shared/domain-error.ts';

/** A model's answer as a draft result. Evens out what services do differently, and never makes up a missing draft. */
export function normalizeDraftResponse(answer: unknown): DraftResult {
  const { stage, stageReason, concern, missing, drafts, refs } = wrapped(answer) ?? fieldsOf(answer) ?? {};
  const result = draftResultSchema.safeParse({
    stage,
    stageReason,
    concern,
    missing,
    drafts: ['steady', 'push'].map((tone) => draftOf(drafts, tone)),
    refs: Array.isArray(refs) ? refs.map(referenceOf) : refs,
  });
  if (result.success) return result.data;
  throw new DomainError('AI_DRAFT_FORMAT', 502, '模型返回的建议字段不完整，请重试或更换模型；未生成可用建议');
}

type Fields = Record<string, unknown>;

function fieldsOf(value: unknown): Fields | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;
}

/** Some services put the answer into an object of its own. */
function wrapped(answer: unknown): Fields | undefined {
  return fieldsOf(fieldsOf(answer)?.result);
}

function draftOf(drafts: unknown, tone: string): unknown {
  const found = Array.isArray(drafts)
    ? drafts.map(fieldsOf).find((draft) => draft?.tone === tone)
    : undefined;
  return found && { tone, text: found.text, note: found.note };
}

function referenceOf(reference: unknown): unknown {
  const fields = fieldsOf(reference);
  if (!fields) return reference;
  const { type, label, id } = fields;
  return id === undefined || id === null || id === '' ? { type, label } : { type, label, id };
}
