import { randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows(world: AccessWorld): Promise<AccessRow[]> {
  const { repository, media, owner, account, conversation, message, unsettled } = world;
  const accountId = account.id;
  const chat = `/conversations/${conversation.id}`;
  const file = { fileName: 'a.txt', mimeType: 'text/plain' };
  await repository.updateMessageMediaMetadata(message.id, { ...file, sizeBytes: 3 });
  const copy = await media.save(Buffer.from('abc'), file.fileName);
  await repository.updateMessageMediaStorage(owner, message.id, copy, '2100-01-01T00:00:00.000Z');

  const target = () => ({ accountId, clientMessageId: randomUUID() });
  const upload = new URLSearchParams({ ...target(), ...file, kind: 'file' });
  const template = () => ({ ...target(), templateName: 'offer', languageCode: 'en' });
  const held = { id: `${accountId}:${unsettled.clientMessageId}`, action: 'mark-sent' };
  return [
    ['POST', `${chat}/messages`, () => ({ ...target(), body: 'Hello' }), 201, 404],
    ['POST', `${chat}/media?${upload}`, new File(['abc'], 'a.txt'), 201, 404],
    ['POST', `${chat}/template-messages`, template, 409, 404],
    ['GET', `/messages/${message.id}/media`, undefined, 200, 404],
    ['POST', `/messages/${message.id}/media/retry`, undefined, 409, 404],
    ['POST', `/messages/${message.id}/revoke`, { accountId }, 409, 404],
    // The owner has no model.
    ['POST', `/messages/${message.id}/explain`, {}, 409, 404],
    ['GET', '/media-retention', undefined, 200, 200],
    ['PUT', '/media-retention', { mode: 'days', days: 30 }, 200, 200],
    ['GET', '/workbench/operations', undefined, 200, 200],
    ['PUT', '/workbench/operations', {}, 200, 200],
    ['POST', '/workbench/send-queue/retry', held, 200, 404],
    ['POST', '/workbench/send-queue/withdraw', { accountId, clientMessageId: 'waiting' }, 204, 404],
    ['POST', '/demo/inbound', { accountId, displayName: 'Ben', phone: '+4930123456', body: 'Hi' }, 201, 404],
  ];
}
