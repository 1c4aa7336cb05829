import { defaultReception } from '../../shared/reception/settings-schema.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ account, conversation }: AccessWorld): Promise<AccessRow[]> {
  const { revision: _, enabledAt: _at, ...settings } = defaultReception();
  return [
    ['GET', '/reception', undefined, 200, 200],
    ['GET', `/reception?conversationId=${conversation.id}`, undefined, 200, 200],
    ['PUT', '/reception/settings', { ...settings, accountIds: [account.id] }, 200, 404],
    ['POST', '/reception/jobs/live-1/approve', undefined, 409, 409],
    ['GET', `/conversations/${conversation.id}/reception`, undefined, 200, 404],
    ['PATCH', `/conversations/${conversation.id}/reception`, { paused: true }, 200, 404],
  ];
}
