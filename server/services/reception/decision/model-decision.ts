import { z } from 'zod';
import { DomainError } from '../../../../shared/domain-error.ts';
import { requiredText, text } from '../../../../shared/field-schemas.ts';
import { idSchema } from '../../../../shared/ids.ts';
import { commercialSelectionSchema } from '../../../../shared/reception/business-records.ts';
import type { Repository } from '../../../db/repository.ts';
import { callChatCompletion, ModelCallError, type ModelCallNeeds } from '../../ai-models/chat-completions.ts';
import { parseReceptionCompletion, readStrictly } from '../../ai-models/strict-completion.ts';
import { RECEPTION_PROMPT } from './prompt.ts';

const TIME_LIMIT_MS = 45_000;

/** What is to become of a customer's messages. A text over its limit makes all of it void: it is never cut. */
export const receptionDecisionSchema = z.object({
  /** A handoff sends its reply too, and leaves the customer to a person. */
  action: z.enum(['reply', 'handoff']),
  reply: text(2500).default(''),
  summary: requiredText(1000),
  reason: text(300).default(''),
  sources: z.array(text(191)).max(20).default([]),
  imageProductId: idSchema.nullish(),
  selectedProductId: idSchema.nullish(),
  needsHuman: z.boolean().default(false),
  commercial: z.array(commercialSelectionSchema).max(3).optional(),
});

export type ReceptionDecision = z.infer<typeof receptionDecisionSchema>;

interface CompletionNeeds extends ModelCallNeeds {
  repository: ModelCallNeeds['repository'] & Pick<Repository, 'getAiProfile'>;
}

/** What the owner's model makes of the request: JSON, and nothing known of it. */
export async function completeReception(
  needs: CompletionNeeds,
  owner: string,
  providerId: string | null,
  request: unknown,
  signal: AbortSignal,
): Promise<unknown> {
  const profile = providerId ? await needs.repository.getAiProfile(owner, providerId) : null;
  if (profile?.kind !== 'openai' || !profile.baseUrl || !profile.apiKeyCipher) {
    throw new DomainError('RECEPTION_MODEL', 422, '接待模型不可用，请检查模型设置');
  }
  const { model, baseUrl, apiKeyCipher } = profile;
  try {
    const answer = await callChatCompletion(
      needs,
      { model, baseUrl, apiKeyCipher },
      owner,
      {
        temperature: 0.2,
        max_tokens: 1600,
        response_format: { type: 'json_object' },
        messages: [
          { role: 'system', content: RECEPTION_PROMPT },
          { role: 'user', content: JSON.stringify(request) },
        ],
      },
      { timeoutMs: TIME_LIMIT_MS, signal, read: readStrictly },
    );
    return parseReceptionCompletion(answer);
  } catch (error) {
    if (!(error instanceof ModelCallError) || error.reason === 'aborted') throw error;
    throw error.reason === 'timeout'
      ? new DomainError('RECEPTION_TIMEOUT', 502, '模型生成超时，未发送原始输出')
      : new DomainError('RECEPTION_REQUEST', 502, '模型连接失败，未发送原始输出');
  }
}

/** Fails with the schema's error. Models wrap their answer now and then, and name products by their model. */
export function parseReceptionDecision(
  raw: unknown,
  products: readonly { id: string; model: string }[],
): ReceptionDecision {
  const outer = z.record(z.string(), z.unknown()).parse(raw);
  const inner = outer.action === undefined ? z.record(z.string(), z.unknown()).safeParse(outer.result) : null;
  const answer = inner?.data ?? outer;
  const productId = (named: unknown) => {
    const [product, another] = products.filter(({ model }) => model === named);
    if (named === '') return null;
    return product && !another ? product.id : named;
  };
  return receptionDecisionSchema.parse({
    ...answer,
    action: typeof answer.action === 'string' ? answer.action.trim().toLowerCase() : answer.action,
    sources: answer.sources ?? [],
    imageProductId: productId(answer.imageProductId),
    selectedProductId: productId(answer.selectedProductId),
  });
}
