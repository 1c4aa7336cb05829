import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ account, conversation, message }: AccessWorld): Promise<AccessRow[]> {
  const chat = `/conversations/${conversation.id}`;
  const verdict = { traitKey: 'quote', traitLabel: '价格敏感', verdict: 'rejected' };
  return [
    ['GET', '/conversations', undefined, 200, 'nothing'],
    ['GET', `/conversations?accountId=${account.id}`, undefined, 200, 404],
    ['GET', '/conversation-choices', undefined, 200, 'nothing'],
    ['GET', `${chat}/messages`, undefined, 200, 404],
    ['POST', `${chat}/read`, { messageIds: [message.id] }, 200, 404],
    ['GET', `${chat}/intelligence`, undefined, 200, 404],
    ['PATCH', `${chat}/intelligence`, { nextAction: 'Call' }, 200, 404],
    ['POST', `${chat}/intelligence/analyze`, undefined, 200, 404],
    ['PUT', `${chat}/intelligence/feedback`, verdict, 200, 404],
    ['DELETE', `${chat}/intelligence/feedback/quote`, undefined, 200, 404],
    ['GET', `${chat}/client-panel`, undefined, 200, 404],
    ['PATCH', `${chat}/client-panel`, { blocker: '等样品' }, 200, 404],
    ['PATCH', `${chat}/classification`, { kind: 'customer' }, 200, 404],
    ['POST', `${chat}/client-tasks`, { text: '回访' }, 201, 404],
    ['PATCH', `${chat}/client-tasks/${conversation.id}`, { text: '回访' }, 200, 404],
    [
      'POST',
      `${chat}/client-tasks/${conversation.id}/control`,
      { action: 'confirm', reason: '对' },
      200,
      404,
    ],
    ['DELETE', `${chat}/client-tasks/${conversation.id}`, undefined, 200, 404],
    ['GET', `${chat}/requirements-summary`, undefined, 200, 404],
    ['GET', `${chat}/client-panel/catalogue`, undefined, 422, 404],
    ['PATCH', `${chat}/list`, { action: 'hide' }, 200, 404],
    ['DELETE', chat, undefined, 204, 404],
  ];
}
