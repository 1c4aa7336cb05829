import type { RefusalCode } from '../refusal-code.ts';

/** The code of the answer to whoever asks a server that is still starting. */
export const SERVER_STARTING = 'SERVER_STARTING' satisfies RefusalCode;

/** The same, of a server that starts late: the answer's text tells what the user waits for. */
export const START_DELAYED = 'START_DELAYED' satisfies RefusalCode;
