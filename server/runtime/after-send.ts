import { auditOnce } from '../db/audit-log.ts';
import { chatTime } from '../db/chat-time.ts';
import type { Database } from '../db/engine/database.ts';
import { SHARED_PREFERENCES } from '../db/records.ts';
import type { Repository } from '../db/repository.ts';
import type { MediaStorageService } from '../services/messages/media-storage.ts';
import type { AfterSendStep } from '../services/sending/queue-state.ts';

const DAY_MS = 86_400_000;

interface AfterSendNeeds {
  database: Database;
  repository: Repository;
  media: MediaStorageService;
  now: () => number;
}

/** What follows a message that has left. Each step runs until it has succeeded once. */
export function afterSendSteps(needs: AfterSendNeeds): AfterSendStep[] {
  return [keepAttachment(needs), noteAttachment(needs)];
}

/** Keeps a copy of what was sent as long as the owner wants: the channel gives none back. */
function keepAttachment({ repository, media, now }: AfterSendNeeds): AfterSendStep {
  return async (send, message) => {
    if (send.kind !== 'media' || message.media?.available) return message;
    const owner = await ownerOfAccount(repository, message.accountId);
    const { mode, days } = await repository.getMediaRetentionPolicy(owner ?? SHARED_PREFERENCES);
    if (mode !== 'days') return message;

    const expiresAt = new Date(chatTime(now()) + days * DAY_MS).toISOString();
    let kept = message;
    await media.keep(send.command.buffer, send.command.fileName, async (storageKey) => {
      kept = await repository.updateMessageMediaStorage(owner, message.id, storageKey, expiresAt);
      return kept.media?.available === true;
    });
    return kept;
  };
}

function noteAttachment({ database, repository }: AfterSendNeeds): AfterSendStep {
  return async (send, message) => {
    if (send.kind !== 'media') return message;
    const owner = await ownerOfAccount(repository, message.accountId);
    const { mode, days } = await repository.getMediaRetentionPolicy(owner ?? SHARED_PREFERENCES);
    const target = { type: 'message', id: message.id };
    await auditOnce(database, 'message.media.sent', target, {
      kind: send.command.kind,
      sizeBytes: send.command.buffer.length,
      retained: mode === 'days',
      retentionDays: days,
    });
    return message;
  };
}

async function ownerOfAccount(repository: Repository, accountId: string): Promise<string | null> {
  return (await repository.accountOfAnyOwner(accountId))?.ownerUserId ?? null;
}
