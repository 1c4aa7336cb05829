import { z } from 'zod';
import { draftStages } from '../ai-drafts/draft.ts';
import { salesStages } from '../conversations/sales-stage.ts';
import { instantSchema, repeatable } from '../ids.ts';
import { type CustomerKind, customerKindLabels } from './crm-workflow.ts';

// What the page changes beside an open chat.

const taskTextSchema = z.string().trim().min(1).max(300);
const utcSchema = instantSchema.transform((time) => new Date(time).toISOString());
const timeZoneSchema = z.string().max(80).refine(isTimeZone, '时区无效');

function isTimeZone(name: string): boolean {
  try {
    // An offset such as "+08:00" is taken too, but names no zone.
    return /^[a-z]/i.test(name) && Boolean(new Intl.DateTimeFormat('en', { timeZone: name }));
  } catch {
    return false;
  }
}

/** A draft's word for a stage may be taken over as it stands. */
export const clientStageOverrideSchema = z.enum([...salesStages, ...draftStages]);

export const clientOpportunitySchema = z
  .strictObject({
    stageOverride: clientStageOverrideSchema.nullable(),
    blocker: z.string().trim().max(300),
  })
  .partial();
export type ClientOpportunity = z.infer<typeof clientOpportunitySchema>;

export const clientTaskSchema = z.strictObject({
  text: taskTextSchema,
  done: z.boolean().default(false),
  dueAt: utcSchema.nullable().default(null),
  timeZone: timeZoneSchema.optional(),
  ...repeatable,
});
export type NewClientTask = z.output<typeof clientTaskSchema>;

export const clientTaskPatchSchema = z
  .strictObject({
    text: taskTextSchema,
    done: z.boolean(),
    dueAt: utcSchema.nullable(),
    timeZone: timeZoneSchema,
    reason: taskTextSchema,
  })
  .partial();
export type ClientTaskPatch = z.output<typeof clientTaskPatchSchema>;

export const clientTaskControlSchema = z.strictObject({
  action: z.enum(['confirm', 'cancel', 'snooze']),
  until: utcSchema.optional(),
  reason: taskTextSchema,
  timeZone: timeZoneSchema.optional(),
});
export type ClientTaskControl = z.output<typeof clientTaskControlSchema>;

export const classificationSchema = z.strictObject({
  kind: z.enum(Object.keys(customerKindLabels) as CustomerKind[]),
});
