import { randomUUID } from 'node:crypto';
import { stableId } from './crm/stable-id.ts';

/**
 * The id of a record that is to be made. A page whose answer was lost asks for the same once more, under the same request:
 * that gives the id of the record that stands there already.
 */
export function requestedId(owner: string, requestId: string | undefined, content: unknown): string {
  return requestId ? stableId(JSON.stringify([owner, requestId, content])) : randomUUID();
}
