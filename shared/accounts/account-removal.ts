import { z } from 'zod';
import { idSchema } from '../ids.ts';

/** How much goes with an account. Any change to it changes the token that the removal must name. */
export interface AccountRemovalImpact {
  contacts: number;
  conversations: number;
  messages: number;
  documents: number;
  events: number;
  sales: number;
  requirements: number;
  tasks: number;
  media: number;
  /** Unfinished quotations for the account's conversations. */
  drafts: number;
  routingReferences: number;
  routingRules: { id: string; name: string; owned: boolean }[];
  /** Nothing at all hangs on the account. */
  canDelete: boolean;
  /** No rule of another owner stands in the way. */
  canDeleteHistory: boolean;
  impactToken: string;
}

export const accountRemovalSchema = z.strictObject({
  /** The same for every retry, so that a removal whose answer was lost happens once. */
  requestId: idSchema,
  confirmation: z.string().trim().min(1).max(160),
  acknowledged: z.literal(true),
  impactToken: z.string().regex(/^[0-9a-f]{64}$/),
  removeRoutingRules: z.boolean().default(false),
});
export type AccountRemovalRequest = z.infer<typeof accountRemovalSchema>;

export interface AccountRemovalResult {
  deleted: true;
  requestId: string;
  /** Files are still to be removed; a repeat of the request or the next start does it. */
  cleanupPending: boolean;
}

/** Whether the user typed the account's phone, written in any usual way, or else its exact name. */
export function accountRemovalConfirmation(expected: string, typed: string, isPhone: boolean): boolean {
  if (!isPhone) return typed.trim() === expected.trim();
  return /^[\d+\s\p{Cf}()-]*$/u.test(typed) && digitsOf(typed) === digitsOf(expected);
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}
