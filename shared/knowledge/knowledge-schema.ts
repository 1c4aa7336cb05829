import { z } from 'zod';
import { idSchema, repeatable } from '../ids.ts';
import {
  knowledgeBatchActions,
  knowledgeCategories,
  knowledgeResults,
  knowledgeStages,
} from './knowledge.ts';

// What may be written into the knowledge base.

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
  result: z.enum(knowledgeResults),
  reusableLines: lines,
  source: sourceSchema,
});

export const knowledgeDataSchema = z.discriminatedUnion('kind', [termSchema, sopSchema, caseSchema]);
const knowledgeTagsSchema = z.array(text(40)).max(20);

export const knowledgeInputSchema = z.strictObject({
  data: knowledgeDataSchema,
  active: z.boolean().default(true),
  favorite: z.boolean().default(false),
  reviewStatus: z.enum(['pending', 'confirmed']).optional(),
  tags: knowledgeTagsSchema.optional(),
});

export const newKnowledgeSchema = knowledgeInputSchema.extend(repeatable);

export const knowledgePatchSchema = z.strictObject({
  active: z.boolean().optional(),
  favorite: z.boolean().optional(),
});

export const knowledgeBatchSchema = z.strictObject({
  ids: z.array(idSchema).min(1).max(100),
  action: z.enum(knowledgeBatchActions),
  tags: knowledgeTagsSchema.default([]),
});

export const knowledgeSearchSchema = z.strictObject({
  query: z.string().max(6000),
  limit: z.int().min(1).max(5).default(5),
});

/** Each row is checked by itself, so that one that is wrong keeps out no other. */
export const knowledgeImportSchema = z.strictObject({ rows: z.array(z.unknown()).min(1).max(500) });

export type KnowledgeMarks = z.infer<typeof knowledgePatchSchema>;
export type KnowledgeInput = z.infer<typeof knowledgeInputSchema>;
export type KnowledgeSource = z.infer<typeof sourceSchema>;
export type KnowledgeTerm = z.infer<typeof termSchema>;
export type KnowledgeSop = z.infer<typeof sopSchema>;
export type KnowledgeCase = z.infer<typeof caseSchema>;
export type KnowledgeData = z.infer<typeof knowledgeDataSchema>;
