import { type Response, Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import {
  blockedAttachment,
  channelRefusal,
  MEDIA_UPLOAD_LIMIT_BYTES,
} from '../../../shared/messages/attachments.ts';
import {
  type MediaUpload,
  mediaRetentionSchema,
  mediaUploadSchema,
} from '../../../shared/messages/message-inputs.ts';
import type { Provider } from '../../../shared/types.ts';
import { hasErrorCode } from '../../../tools/error-code.ts';
import type { AiDraftRepository } from '../../db/ai-drafts/ai-draft-repository.ts';
import type { StoredMedia } from '../../db/messages/message-media.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { rawBody } from '../../http/raw-body.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import type { WhatsAppWebProvider } from '../../providers/whatsapp-web-provider.ts';
import type { MediaStorageService } from '../../services/messages/media-storage.ts';
import { withoutPhotoData } from '../../services/messages/photo-data/without-photo-data.ts';
import { type AccountCheck, ownedAccount } from '../accounts/owned-account.ts';
import { ownedConversation } from './owned-conversation.ts';

/** What browsers show without running any of it. Everything else is offered as a download. */
const inlineTypes = [
  'image/jpeg',
  'image/png',
  'image/gif',
  'image/webp',
  'video/mp4',
  'video/webm',
  'audio/mpeg',
  'audio/mp4',
  'audio/ogg',
  'audio/wav',
  'application/pdf',
];

export function mediaRoutes(
  needs: {
    repository: Repository;
    channels: Pick<ProviderManager, 'sendMedia'>;
    whatsAppWeb: Pick<WhatsAppWebProvider, 'recoverMedia'>;
    media: MediaStorageService;
    drafts: Pick<AiDraftRepository, 'validRun'>;
  } & AccountCheck,
): Router {
  const { repository, channels, whatsAppWeb, media, drafts } = needs;
  const router = Router();
  router.post(
    '/conversations/:id/media',
    rawBody({ limit: MEDIA_UPLOAD_LIMIT_BYTES }),
    asyncRoute(async (request, response) => {
      const buffer: unknown = request.body;
      if (!Buffer.isBuffer(buffer)) throw new DomainError('MEDIA_BODY_REQUIRED', 400, '附件内容不能为空');
      const upload = mediaUploadSchema.parse(request.query);
      const { id: conversationId } = await ownedConversation(repository, request, upload.accountId);
      const { provider } = await ownedAccount(needs, request, upload.accountId);
      validateMediaUpload(upload, buffer.length, provider);
      if (upload.aiDraftRunId) await drafts.validRun(ownerOf(request), conversationId, upload.aiDraftRunId);
      const photo = withoutPhotoData(buffer);
      response.status(201).json(await channels.sendMedia({ ...upload, conversationId, buffer: photo }));
    }),
  );
  router.get(
    '/messages/:id/media',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const message = await repository.getMessage(owner, routeParam(request.params.id));
      if (!message) throw new DomainError('MESSAGE_NOT_FOUND', 404, 'Message not found');
      const copy = await repository.getMessageMediaStorage(owner, message.id);
      if (!copy) throw copyGone();
      try {
        await sendCopy(response, media.resolve(copy.storageKey), copy);
      } catch (error) {
        if (!hasErrorCode(error, 'ENOENT')) throw error;
        await repository.clearMessageMediaStorage(owner, message.id);
        throw copyGone();
      }
    }),
  );
  router.post(
    '/messages/:id/media/retry',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const message = await repository.getMessage(owner, routeParam(request.params.id));
      if (!message) throw new DomainError('MESSAGE_NOT_FOUND', 404, 'Message not found');
      const { id, provider } = await ownedAccount(needs, request, message.accountId);
      if (provider !== 'whatsapp_web') {
        throw new DomainError('MEDIA_RECOVERY_UNSUPPORTED', 409, '当前通道不支持从手机恢复附件');
      }
      if ((await repository.getMediaRetentionPolicy(owner)).mode !== 'days') {
        throw new DomainError('MEDIA_RETENTION_DISABLED', 409, '请先在账号页开启附件保留');
      }
      await whatsAppWeb.recoverMedia(id, message.id);
      response.status(202).json({ requested: true });
    }),
  );
  router.get(
    '/media-retention',
    asyncRoute(async (request, response) => {
      response.json(await repository.getMediaRetentionPolicy(ownerOf(request)));
    }),
  );
  router.put(
    '/media-retention',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { mode, days } = mediaRetentionSchema.parse(request.body);
      const policy = await repository.updateMediaRetentionPolicy(mode, days, owner);
      if (mode === 'days') await repository.extendRetainedMedia(owner, days);
      await repository.audit('media.retention.updated', 'media_retention', owner, 'success', { ...policy });
      response.json(policy);
    }),
  );
  return router;
}

/** Refuses what no channel may send, or the account's doesn't take, before anything is stored. */
export function validateMediaUpload(
  { kind, fileName, mimeType }: Pick<MediaUpload, 'kind' | 'fileName' | 'mimeType'>,
  sizeBytes: number,
  provider: Provider,
): void {
  if (sizeBytes < 1 || sizeBytes > MEDIA_UPLOAD_LIMIT_BYTES) {
    throw new DomainError('MEDIA_SIZE_INVALID', 413, '附件大小必须在 1B 到 25MB 之间');
  }
  if (kind !== 'file' && !mimeType.startsWith(`${kind}/`)) {
    const name = kind === 'image' ? '图片' : '视频';
    throw new DomainError('MEDIA_TYPE_INVALID', 400, `${name}附件的 MIME 类型无效`);
  }
  if (blockedAttachment({ name: fileName, type: mimeType })) {
    throw new DomainError('MEDIA_TYPE_BLOCKED', 400, '该文件类型不允许发送');
  }
  const refusal = channelRefusal(provider, { kind, type: mimeType, size: sizeBytes });
  if (refusal) throw new DomainError('MEDIA_TYPE_INVALID', 400, refusal);
}

function copyGone(): DomainError {
  return new DomainError('MEDIA_NOT_AVAILABLE', 410, '附件本地副本已清理');
}

/** Done when the last byte is on its way, or nobody waits for it any more. */
function sendCopy(response: Response, path: string, { fileName, mimeType }: StoredMedia): Promise<void> {
  const disposition = inlineTypes.includes(mimeType.toLowerCase()) ? 'inline' : 'attachment';
  const headers = {
    // The sender chose the type, and not every text fits into a header.
    'content-type': /^[ -~]+$/.test(mimeType) ? mimeType : 'application/octet-stream',
    'content-disposition': `${disposition}; filename*=UTF-8''${encodeURIComponent(fileName)}`,
  };
  return new Promise((resolve, reject) => {
    // The media folder lies below `.data`.
    response.sendFile(path, { dotfiles: 'allow', headers }, (error) => {
      if (error && !hasErrorCode(error, 'ECONNABORTED', 'EPIPE')) reject(error);
      else resolve();
    });
  });
}
