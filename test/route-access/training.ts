import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ ask, conversation }: AccessWorld): Promise<AccessRow[]> {
  const push = {
    name: 'Companion',
    examples: [{ inbound: 'Warranty?', reply: 'Two years from the invoice' }],
  };
  const { body } = await ask('POST', '/training/profiles/import', push);
  const entry = { kind: 'policy', answer: '不承诺交期' };
  const { body: own } = await ask('POST', '/training/library', entry);
  const profile = `/training/profiles/${body.profile.id}`;
  const scope = { conversationIds: [conversation.id] };
  return [
    ['GET', '/training/profiles', undefined, 200, 'nothing'],
    ['POST', '/training/profiles', { name: 'Anna', ...scope }, 201, 404],
    ['POST', '/training/profiles/import', push, 200, 201],
    ['GET', profile, undefined, 200, 404],
    ['POST', '/training/export', scope, 200, 404],
    ['GET', '/training/library?status=all', undefined, 200, 200],
    ['POST', '/training/library', entry, 200, 201],
    ['POST', '/training/library/import', { profileId: body.profile.id }, 200, 404],
    ['POST', '/training/library/confirm', { ids: [own.id], action: 'confirm' }, 200, 200],
    ['POST', '/training/library/match', { body: 'MOQ?' }, 200, 200],
    ['GET', '/training/library/export.md', undefined, 200, 200],
    ['PATCH', `/training/library/${own.id}`, entry, 200, 404],
    ['DELETE', `/training/library/${own.id}`, undefined, 204, 404],
    ['PUT', '/training/kb-subscriptions', { kbIds: ['a'] }, 200, 200],
    ['DELETE', profile, undefined, 204, 404],
  ];
}
