import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ account, conversation, message }: AccessWorld): Promise<AccessRow[]> {
  const chat = `/conversations/${conversation.id}`;
  const verdict = { traitKey: 'quote', traitLabel: '价格敏感', verdict: 'rejected' };
  return [
    ['GET', '/conversations', undefined, 200, 'nothing'],
    ['GET', `/conversations?accountId=${account.id}`, undefined, 200, 404],
    ['GET', `${chat}/messages`, undefined, 200, 404],
    ['POST', `${chat}/read`, { messageIds: [message.id] }, 200, 404],
    ['GET', `${chat}/intelligence`, undefined, 200, 404],
    ['PATCH', `${chat}/intelligence`, { nextAction: 'Call' }, 200, 404],
    ['POST', `${chat}/intelligence/analyze`, undefined, 200, 404],
    ['PUT', `${chat}/intelligence/feedback`, verdict, 200, 404],
    ['DELETE', `${chat}/intelligence/feedback/quote`, undefined, 200, 404],
    ['PATCH', `${chat}/list`, { action: 'hide' }, 200, 404],
    ['DELETE', chat, undefined, 204, 404],
  ];
}
