/** A translation that has been pending for so long is not being made any more: its server was ended. */
export const TRANSLATION_LEASE_MS = 90_000;
