import type { RefusalCode } from '../refusal-code.ts';

/**
 * Refusals by which a message certainly hasn't left, and waits in the send queue for the user. A new one has to stand here:
 * else the page takes the message for one that nobody keeps, and a trade document for one that may have arrived.
 */
export const heldBackCodes = [
  'META_MEDIA_REJECTED',
  'META_SEND_REJECTED',
  'NEW_CHATS_LOCKED',
  'SEND_FAILED',
  'STRANGER_REFUSED',
] as const satisfies readonly RefusalCode[];
