/** How long a test waits for what has to happen: a machine that is shared five ways takes minutes for seconds. */
export const patience = { timeout: 300_000 };
