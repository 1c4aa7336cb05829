/*
 * Puts the auto-chat service behind HTTP: settings, engine state, composed replies, runs and
 * drafts. Handlers take the owner from the request, bring the input into shape and leave the work
 * to the service. Composing, call suggestions and runs first pass a named account through
 * ownedAccount. A settings update also has to get past the rules that keep auto-chat and AI
 * reception apart, and is audited after it is saved.
 */
import { Router } from 'express';
import { z } from 'zod';
import { autoChatDraftStatuses } from '../../shared/auto-chat/auto-chat-draft.ts';
import { autoChatSettingsSchema, composeSchema } from '../../shared/auto-chat/auto-chat-schemas.ts';
import { DomainError } from '../../shared/domain-error.ts';
import { requiredText } from '../../shared/field-schemas.ts';
import { idSchema } from '../../shared/ids.ts';
import type { Repository } from '../db/repository.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute, routeParam } from '../http/route.ts';
import type { AutoChatService } from '../services/auto-chat/auto-chat-service.ts';
import { type AccountCheck, ownedAccount } from './accounts/owned-account.ts';

const runSchema = z.object({ accountId: idSchema.optional() });
/**
 * The text is optional: a draft can be sent without one, and the service then gets `undefined`.
 */
const sendSchema = z.object({ body: requiredText(10_000).optional() });
const statusesSchema = z.array(z.enum(autoChatDraftStatuses));

interface AutoChatRouteNeeds extends AccountCheck {
  repository: Repository;
  autoChat: AutoChatService;
  /** Whether AI reception answers the owner's customers. */
  receptionEnabled: (owner: string) => Promise<boolean>;
  /** Sending without a person is over, but tests of what it left behind need it. */
  isTest: boolean;
}

/** For the browser companion; the program's own page has AI reception in its place. */
export function autoChatRoutes(needs: AutoChatRouteNeeds): Router {
  const { repository, autoChat } = needs;
  const router = Router();
  router.get(
    '/auto-chat/settings',
    asyncRoute(async (request, response) => {
      const { accountId } = request.query;
      // A repeated query name arrives as an array, and an empty one as an empty string. Both count
      // as no account.
      const asked = typeof accountId === 'string' && accountId ? accountId : undefined;
      response.json(await autoChat.getSettings(ownerOf(request), asked));
    }),
  );
  router.put(
    '/auto-chat/settings',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const input = autoChatSettingsSchema.parse(request.body);
      // Checked before anything is saved. Only the pair of `enabled` and `auto` is refused, so
      // settings that are switched off still pass with any mode.
      if (input.enabled && input.mode === 'auto' && !needs.isTest) {
        const message = '旧自动发送已停用，请使用 AI 接待；旧草稿仍可人工确认发送';
        throw new DomainError('RECEPTION_LEGACY_DISABLED', 409, message);
      }
      // Reception is looked up only when auto-chat is to be enabled; switching it off is possible
      // at any time.
      if (input.enabled && (await needs.receptionEnabled(owner))) {
        throw new DomainError('RECEPTION_EXCLUSIVE', 409, '请先关闭 AI 接待，再使用旧自动回复');
      }
      const saved = await autoChat.updateSettings(owner, input);
      // Taken from what was saved, not from the input, as the service may change it: disabled
      // settings come back with mode `off`.
      const { mode, enabled, engine, profileId } = saved;
      const details = { mode, enabled, engine, profileId };
      await repository.audit('auto_chat.settings.updated', 'auto_chat', owner, 'success', details);
      response.json(saved);
    }),
  );
  router.get(
    '/auto-chat/engine',
    asyncRoute(async (request, response) => {
      // Called for its check alone; the state of the engine does not depend on the owner.
      ownerOf(request);
      const { refresh } = request.query;
      response.json(await autoChat.cliStatus(refresh === '1' || refresh === 'true'));
    }),
  );
  // Both paths take the same input and the same account check. `bind` is needed because the
  // methods are taken off the service and would lose `this`; `as const` keeps each pair a typed
  // tuple.
  for (const [path, answer] of [
    ['/auto-chat/compose', autoChat.compose.bind(autoChat)],
    ['/call-suggest', autoChat.suggestForCall.bind(autoChat)],
  ] as const) {
    router.post(
      path,
      asyncRoute(async (request, response) => {
        const input = composeSchema.parse(request.body ?? {});
        if (input.accountId) await ownedAccount(needs, request, input.accountId);
        response.json(await answer(ownerOf(request), input));
      }),
    );
  }
  router.post(
    '/auto-chat/run',
    asyncRoute(async (request, response) => {
      // A request without a body is a valid run over no particular account; without the `{}` the
      // schema would refuse it.
      const { accountId } = runSchema.parse(request.body ?? {});
      if (accountId) await ownedAccount(needs, request, accountId);
      response.json(await autoChat.runNow(ownerOf(request), accountId));
    }),
  );
  router.get(
    '/auto-chat/drafts',
    asyncRoute(async (request, response) => {
      // "pending, sent" becomes two statuses, and a missing parameter an empty list, with which
      // drafts of different statuses are returned. An unknown word fails the parse.
      const words = String(request.query.status ?? '').split(',');
      const statuses = statusesSchema.parse(words.map((word) => word.trim()).filter(Boolean));
      // A missing limit, "abc" and "Infinity" all end as 50, "-3" becomes 0, "2.7" becomes 2, and
      // "1e30" the largest safe integer.
      const asked = Number(request.query.limit ?? 50);
      // What the database takes for a number of rows.
      const limit = Math.min(Math.max(0, Math.floor(asked)), Number.MAX_SAFE_INTEGER);
      const filter = { statuses, limit: Number.isFinite(asked) ? limit : 50 };
      response.json(await autoChat.listDrafts(ownerOf(request), filter));
    }),
  );
  router.post(
    '/auto-chat/drafts/:id/send',
    asyncRoute(async (request, response) => {
      const { body } = sendSchema.parse(request.body ?? {});
      const id = routeParam(request.params.id);
      // `humanConfirmed` is set here and not read from the request: calling this route is itself
      // the confirmation by a person.
      response.json(await autoChat.sendDraft(ownerOf(request), id, { body, humanConfirmed: true }));
    }),
  );
  router.post(
    '/auto-chat/drafts/:id/dismiss',
    asyncRoute(async (request, response) => {
      response.json(await autoChat.dismissDraft(ownerOf(request), routeParam(request.params.id)));
    }),
  );
  return router;
}
