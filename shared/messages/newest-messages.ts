/** How much of a chat's end is read before the whole of a long one. */
export const NEWEST_MESSAGES = 200;
