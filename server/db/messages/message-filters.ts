import { reactionOpening } from '../../../shared/messages/reaction.ts';

/** The rule of `confirmedSend` in SQL, for the messages under the given alias. */
export function confirmedSendCondition(alias: string): string {
  return `(${alias}.status IN ('sent', 'delivered', 'read')
    OR (${alias}.status = 'accepted' AND COALESCE(${alias}.provider_message_id, '') <> ''))`;
}

/** A message that the channel itself has refused: no doubt of ours changes that. */
export function refusedSendCondition(alias: string): string {
  return `(${alias}.status = 'failed' AND COALESCE(${alias}.provider_message_id, '') <> '')`;
}

/** The channel's id of a message that waits again: the attempt that it refused says nothing of the next one. */
export const idWhenQueued = `CASE WHEN status = 'failed' THEN NULL ELSE provider_message_id END`;

/** What counts as contact with a customer: neither revoked nor imported nor a reaction, and received or certainly sent. */
export function effectiveMessage(alias: string): string {
  return `(${liveMessage(alias)} AND NOT ${reaction(alias)} AND (${alias}.direction = 'inbound' OR ${confirmedSendCondition(alias)}))`;
}

/** The same for today's work, which also believes the channel's first answer to a send. */
export function boardMessage(alias: string): string {
  return `(${liveMessage(alias)} AND NOT ${reaction(alias)} AND (${alias}.direction = 'inbound'
    OR ${alias}.status IN ('accepted', 'sent', 'delivered', 'read')))`;
}

/** What was said in a chat, for whoever answers there by itself: received or certainly sent, and no reaction. */
export function saidMessage(alias: string): string {
  return `(${alias}.revoked_at IS NULL AND ${alias}.status NOT IN ('queued', 'failed', 'unknown', 'sending')
    AND NOT ${reaction(alias)})`;
}

/** What a message says where it is named without its picture, which may have come without a word. */
export function quotedText(alias: string): string {
  return `(CASE WHEN ${alias}.body <> '' THEN ${alias}.body WHEN ${alias}.message_type = 'image' THEN '[图片]'
    WHEN ${alias}.message_type = 'video' THEN '[视频]' ELSE '' END)`;
}

/** Neither revoked nor taken from a chat export. */
export function liveMessage(alias: string): string {
  return `${alias}.revoked_at IS NULL AND ${alias}.imported = false`;
}

/** The rule of `isReaction` in SQL. */
export function reaction(alias: string): string {
  return `(${alias}.message_type = 'system' AND ${alias}.body LIKE '${reactionOpening}%')`;
}
