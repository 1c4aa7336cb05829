import type { Socket } from 'node:net';

/** Longer than a busy machine keeps a process waiting for its turn. */
const WAY_MS = 100;

/**
 * Lets what answers a tunnel's client begin as late as a server far away. Node looks for an answer right after it has
 * asked, and takes one that is there already for the sign of a broken connection.
 */
export function answerFromAfar(client: Socket, answer: () => void): void {
  client.once('readable', () => setTimeout(answer, WAY_MS));
}
