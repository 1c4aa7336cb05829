import type { Logger } from 'pino';
import type { AutoChatDraft } from '../../../shared/auto-chat/auto-chat-draft.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { Message } from '../../../shared/types.ts';
import type { autoChatDrafts } from '../../db/auto-chat/auto-chat-drafts.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { Repository } from '../../db/repository.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import type { TrainingLibraryService } from '../training/training-library-service.ts';
import { recordLibraryHits } from './generate-reply.ts';

export interface DraftNeeds {
  repository: Pick<Repository, 'audit'>;
  drafts: BoundStore<typeof autoChatDrafts>;
  channels: Pick<ProviderManager, 'sendMessage'>;
  library: Pick<TrainingLibraryService, 'resolve' | 'recordHits'>;
  publish: PublishEvent;
  logger: Logger;
  now: () => number;
}

/** Sends a draft once, however often it is pressed: the send queue knows it by its id. */
export async function sendDraft(
  needs: DraftNeeds,
  owner: string,
  id: string,
  { body, humanConfirmed = false }: { body?: string | undefined; humanConfirmed?: boolean } = {},
): Promise<AutoChatDraft> {
  const draft = await requireDraft(needs, owner, id);
  if (draft.status === 'sent') return draft;
  if (draft.status === 'sending') throw new DomainError('AUTO_CHAT_DRAFT_BUSY', 409, '草稿正在发送中');
  const text = (body ?? draft.body).replaceAll('\0', '').trim();
  if (!text) throw new DomainError('AUTO_CHAT_DRAFT_EMPTY', 400, '草稿内容不能为空');
  const edited = draft.edited || text !== draft.body.trim();
  const claimed = await needs.drafts.updateAutoChatDraft(id, {
    status: 'sending',
    body: text,
    edited,
    error: null,
  });
  if (!claimed) refuseDraft();

  let message: Message;
  try {
    const { accountId, conversationId } = claimed;
    message = await needs.channels.sendMessage({
      // As it was stored: what a person confirmed is compared word for word, and no database keeps half an emoji.
      accountId,
      conversationId,
      body: claimed.body,
      clientMessageId: `autochat-${id}`,
      ...(humanConfirmed && { manualDraftId: id }),
    });
  } catch (error) {
    // Dismissed while it waited for its channel, it has not failed.
    const known = await needs.drafts.getAutoChatDraft(owner, id);
    if (known?.status === 'dismissed') throw error;
    const reason = (error instanceof Error && error.message) || '发送失败';
    const failed = await needs.drafts.updateAutoChatDraft(id, { status: 'failed', error: reason });
    needs.publish('auto.chat.draft.failed', draft.accountId, failed ?? claimed);
    throw error;
  }
  return settleSent(needs, claimed, message);
}

/** The customer has it: whatever can't be noted any more doesn't make it unsent. */
async function settleSent(
  needs: DraftNeeds,
  claimed: AutoChatDraft,
  message: Message,
): Promise<AutoChatDraft> {
  const { id, accountId, conversationId, libraryEntryIds } = claimed;
  let sent = claimed;
  try {
    const stored = await needs.drafts.updateAutoChatDraft(id, {
      // An earlier try may have left meanwhile, with the text of that time.
      status: 'sent',
      body: message.body,
      messageId: message.id,
      error: null,
      sentAt: new Date(needs.now()).toISOString(),
    });
    sent = stored ?? claimed;
    needs.publish('auto.chat.draft.sent', accountId, sent);
    recordLibraryHits(needs, libraryEntryIds, { adopted: true });
    const details = { conversationId, libraryEntries: libraryEntryIds.length };
    await needs.repository.audit('auto_chat.draft.sent', 'auto_chat_draft', id, 'success', details);
  } catch (error) {
    needs.logger.error({ err: error, draftId: id }, 'a sent auto chat draft could not be noted');
  }
  return sent;
}

export async function dismissDraft(needs: DraftNeeds, owner: string, id: string): Promise<AutoChatDraft> {
  await requireDraft(needs, owner, id);
  const dismissed = await needs.drafts.updateAutoChatDraft(id, { status: 'dismissed' });
  if (!dismissed) refuseDraft();
  needs.publish('auto.chat.draft.dismissed', dismissed.accountId, dismissed);
  return dismissed;
}

async function requireDraft({ drafts }: DraftNeeds, owner: string, id: string): Promise<AutoChatDraft> {
  return (await drafts.getAutoChatDraft(owner, id)) ?? refuseDraft();
}

function refuseDraft(): never {
  throw new DomainError('AUTO_CHAT_DRAFT_NOT_FOUND', 404, '草稿不存在');
}
