/** A translation that has been pending for so long is not being made any more: its server was ended. */
export const TRANSLATION_LEASE_MS = 90_000;

/** How long a failed translation rests, unless the user asks for it. */
export const TRANSLATION_REST_MS = 30_000;
