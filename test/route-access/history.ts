import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { buildZip } from '../builders/chat-export.ts';

export async function rows({ account, conversation, ask }: AccessWorld): Promise<AccessRow[]> {
  const accountId = account.id;
  const imports = '/imports/whatsapp-text';
  const chat = { accountId, timeZone: 'UTC', content: '[15/10/2026, 08:55] Ana: Hello' };
  const newPreview = async () => (await ask('POST', `${imports}/preview`, chat)).body.previewId as string;
  const [previewId, unwanted] = [await newPreview(), await newPreview()];
  const zip = new File([new Uint8Array(await buildZip({ 'chat.txt': chat.content }))], 'chat.zip');
  return [
    ['GET', `/accounts/${accountId}/history-sync`, undefined, 200, 404],
    ['POST', `/accounts/${accountId}/history-sync`, undefined, 409, 404],
    ['POST', `/accounts/${accountId}/history-sync/cancel`, undefined, 200, 404],
    ['POST', `/conversations/${conversation.id}/history-sync`, undefined, 409, 404],
    ['POST', `${imports}/preview`, chat, 200, 404],
    ['POST', `${imports}/file?accountId=${accountId}&timeZone=UTC`, zip, 200, 404],
    ['POST', `${imports}/identity`, { previewId, selfName: null }, 200, 422],
    ['POST', `${imports}/mapping`, { previewId, targetConversationId: null }, 200, 404],
    ['POST', `${imports}/cancel`, { previewId: unwanted }, 200, 404],
    ['POST', imports, { accountId, previewId }, 201, 422],
    ['GET', `${imports}/batches`, undefined, 200, 'nothing'],
    ['GET', '/history-tasks', undefined, 200, 200],
  ];
}
