import { Router } from 'express';
import { DomainError } from '../../shared/domain-error.ts';
import type { PublishEvent, PublishToOwner } from '../../shared/realtime-event.ts';
import {
  draftTranslationSchema,
  messageTranslationSchema,
  translationCorrectionSchema,
} from '../../shared/translation/translation-inputs.ts';
import { translationPreferencePatchSchema } from '../../shared/translation/translation-preference.ts';
import type { Repository } from '../db/repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import { changeTranslationPreference } from '../services/translation/change-preference.ts';
import type { TranslationService } from '../services/translation/translation-service.ts';

export function translationRoutes(needs: {
  repository: Repository;
  publish: PublishEvent;
  publishToOwner: PublishToOwner;
  translation: TranslationService;
}): Router {
  const { repository, publish, translation } = needs;
  const router = Router();
  router.post(
    '/translation/draft',
    asyncRoute(async (request, response) => {
      const draft = draftTranslationSchema.parse(request.body);
      response.json(await translation.translateDraft(ownerOf(request), draft));
    }),
  );
  router.get(
    '/translation/preferences',
    asyncRoute(async (request, response) => {
      response.json(await repository.getTranslationPreference(ownerOf(request)));
    }),
  );
  router.put(
    '/translation/preferences',
    asyncRoute(async (request, response) => {
      const patch = translationPreferencePatchSchema.parse(request.body);
      response.json(await changeTranslationPreference(needs, ownerOf(request), patch));
    }),
  );
  router.post(
    '/messages/:id/translations',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const message = await repository.getMessage(owner, routeParam(request.params.id));
      if (!message) throw new DomainError('MESSAGE_NOT_FOUND', 404, 'Message not found');
      const input = messageTranslationSchema.parse(request.body ?? {});
      const translated = await translation.translate(owner, message, input);
      if (translated) response.status(201).json(translated);
      else response.status(204).end();
    }),
  );
  router.patch(
    '/messages/:id/translations/:translationId',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const { translatedText } = translationCorrectionSchema.parse(request.body);
      const message = await repository.getMessage(owner, routeParam(request.params.id));
      if (!message) throw new DomainError('MESSAGE_NOT_FOUND', 404, '消息不存在或无权查看');
      const id = routeParam(request.params.translationId);
      const corrected = await repository.editTranslation(owner, id, message.id, translatedText);
      if (!corrected) {
        const hint = '这条译文暂时不能校对，请刷新后重试';
        throw new DomainError('TRANSLATION_NOT_EDITABLE', 409, hint);
      }
      publish('translation.completed', message.accountId, corrected);
      response.json(corrected);
    }),
  );
  return router;
}
