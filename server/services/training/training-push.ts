/*
 * Checks a profile pushed from outside and turns it into the record that the store takes. The
 * schema sets the limits and leaves most fields optional; pushedProfile then fills the gaps, so it
 * expects input that has already been parsed. The fingerprint covers only the taught content, and
 * the short hash also serves for profile ids.
 */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { requiredText, text } from '../../../shared/field-schemas.ts';
import type { NewTrainingProfile, TrainingProfile } from '../../db/training/training-profiles.ts';

/**
 * Whole numbers from 0 up to and including the limit; leaving the field out is allowed.
 */
const count = (limit: number) => z.int().min(0).max(limit).optional();
const texts = (items: number, length: number) => z.array(requiredText(length)).max(items).optional();
/** A time that the store can keep. */
const instantText = text(40).refine((value) => {
  // An unreadable time such as "soon" gives NaN, which fails both comparisons and is refused.
  // Four-digit years also keep ISO strings in time order when they are compared as text.
  const year = new Date(value).getUTCFullYear();
  return year >= 1000 && year <= 9999;
}, '时间无法识别');

/** A profile that the browser companion learnt on its own side. */
export const trainingImportSchema = z.object({
  name: requiredText(120),
  tone: text(80).optional(),
  summary: text(1200).optional(),
  guidelines: texts(12, 300),
  signaturePhrases: texts(12, 120),
  guardrails: texts(12, 300),
  languages: texts(8, 16),
  examples: z
    .array(
      z.object({
        inbound: requiredText(2000),
        reply: requiredText(2000),
        occurredAt: text(40).optional(),
        conversationId: text(120).optional(),
        score: z.number().min(0).max(1).optional(),
      }),
    )
    .max(200),
  stats: z
    .object({
      conversations: count(100_000),
      messages: count(1_000_000),
      exchanges: count(100_000),
      samples: count(100_000),
    })
    .optional(),
  source: z
    .object({ from: instantText.nullable().optional(), to: instantText.nullable().optional() })
    .optional(),
});

export type TrainingImport = z.infer<typeof trainingImportSchema>;

/** What a push teaches: its name, questions, answers and rules. The rest may change without a new one. */
export function importFingerprint({
  name,
  examples,
  guardrails = [],
}: {
  name: string;
  examples: readonly { inbound: string; reply: string }[];
  guardrails?: readonly string[] | undefined;
}): string {
  // One separator stands inside a pair and another between the items, so moving words from
  // question to answer changes the hash. The order of the examples counts as well.
  const pairs = examples.map(({ inbound, reply }) => `${inbound}\u0001${reply}`);
  return shortHash([name, ...pairs, ...guardrails].join('\0'));
}

/**
 * Sixteen hex digits hold 64 bits of the digest: short enough for an id, but not a proof that two
 * inputs are equal.
 */
export const shortHash = (value: string) => createHash('sha256').update(value).digest('hex').slice(0, 16);

/** The profile that a push makes, over the one of the same name if there is one. */
export function pushedProfile(
  owner: string,
  input: TrainingImport,
  existing: TrainingProfile | undefined,
  time: string,
): NewTrainingProfile {
  const { name, examples, stats, source } = input;
  // An existing profile keeps its id and account, since the input carries no account. A new id
  // includes the time, so the same name pushed at another time gets another id. Without examples
  // the status is 'empty'. Up to 8 languages are accepted but 6 kept, and an example without a
  // score gets 0.5.
  return {
    id: existing?.id ?? `trn_${shortHash(`${owner}:web-import:${name}:${time}`)}`,
    ownerUserId: owner,
    accountId: existing?.accountId ?? null,
    name,
    status: examples.length > 0 ? 'ready' : 'empty',
    engine: 'web-import',
    model: null,
    sampleCount: examples.length,
    exchangeCount: stats?.exchanges ?? examples.length,
    conversationCount: stats?.conversations ?? 0,
    messageCount: stats?.messages ?? 0,
    languages: (input.languages ?? []).slice(0, 6),
    tone: input.tone ?? '',
    summary: input.summary ?? '',
    guidelines: input.guidelines ?? [],
    signaturePhrases: input.signaturePhrases ?? [],
    guardrails: input.guardrails ?? [],
    examples: examples.map(({ conversationId = '', occurredAt = '', inbound, reply, score = 0.5 }) => ({
      conversationId,
      occurredAt,
      inbound,
      reply,
      score,
    })),
    sourceFrom: source?.from ?? null,
    sourceTo: source?.to ?? null,
    error: null,
    trainedAt: time,
  };
}
