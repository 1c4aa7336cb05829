/** The longest exported chat that can be brought over, in bytes of UTF-8. */
export const phoneHistoryMaxBytes = 20 * 1024 * 1024;
