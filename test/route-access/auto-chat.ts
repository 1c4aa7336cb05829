import { randomUUID } from 'node:crypto';
import { autoChatDrafts } from '../../server/db/auto-chat/auto-chat-drafts.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ database, owner, conversation, message }: AccessWorld): Promise<AccessRow[]> {
  const { id } = await autoChatDrafts.createAutoChatDraft(database, {
    ownerUserId: owner,
    accountId: conversation.accountId,
    conversationId: conversation.id,
    inboundMessageId: message.id,
    inboundBody: 'Hi',
    body: '',
    status: 'skipped',
    mode: 'draft',
    confidence: 0,
    reason: '',
    engine: 'rules',
    model: null,
    profileId: null,
    runDate: '2026-03-05',
  });
  const chat = { messages: [{ direction: 'inbound', body: 'Hi' }], accountId: conversation.accountId };
  const settings = { enabled: false, mode: 'off', accountId: conversation.accountId };
  return [
    ['GET', '/auto-chat/settings', undefined, 200, 200],
    ['PUT', '/auto-chat/settings', settings, 200, 404],
    ['GET', '/auto-chat/engine', undefined, 200, 200],
    ['POST', '/auto-chat/run', { accountId: conversation.accountId }, 200, 404],
    ['POST', '/auto-chat/compose', { ...chat, engine: 'rules' }, 200, 404],
    ['POST', '/call-suggest', { ...chat, engine: 'rules' }, 200, 404],
    ['GET', '/auto-chat/drafts', undefined, 200, 'nothing'],
    ['POST', `/auto-chat/drafts/${id}/send`, {}, 400, 404],
    ['POST', `/auto-chat/drafts/${id}/dismiss`, {}, 200, 404],
    ['POST', `/auto-chat/drafts/${randomUUID()}/dismiss`, {}, 404, 404],
  ];
}
