/** What the text of a reaction begins with: it is stored as a message of its own. */
export const reactionOpening = '[回应 ';

/** A 👍 asks for nothing, so that nobody answers it by itself. */
export function isReaction({ messageType, body }: { messageType: string; body: string }): boolean {
  return messageType === 'system' && body.startsWith(reactionOpening);
}
