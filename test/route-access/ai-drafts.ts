import { randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ conversation }: AccessWorld): Promise<AccessRow[]> {
  const draft = `/conversations/${conversation.id}/ai-draft`;
  return [
    ['GET', '/ai/draft-stats', undefined, 200, 200],
    ['GET', draft, undefined, 200, 404],
    ['PATCH', `${draft}/preferences`, { language: 'es', bilingual: true }, 200, 404],
    // The owner has no model.
    ['POST', draft, { trigger: 'manual' }, 409, 404],
    ['POST', `${draft}/cancel`, undefined, 200, 404],
    ['POST', `${draft}/${randomUUID()}/insert`, {}, 409, 404],
  ];
}
