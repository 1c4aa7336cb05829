/** The code of the answer to whoever asks a server that starts late: its text tells what the user waits for. */
export const START_DELAYED = 'START_DELAYED';
