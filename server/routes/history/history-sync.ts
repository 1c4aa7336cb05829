/*
 * Shows how far the earlier chats of a user's accounts have been synced, and starts or cancels
 * such a sync. Routes that name an account pass through ownedAccount first; the one that names a
 * conversation looks it up for the owner and then checks its account in the same way. Requests for
 * more history also need a phone-linked account, whereas status and cancel do not. A further route
 * gathers the sync state of all listed accounts and the results of file imports into one answer.
 */
import { Router } from 'express';
import { DomainError } from '../../../shared/domain-error.ts';
import type { HistoryTasks } from '../../../shared/history/history-records.ts';
import type { Account } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { WhatsAppWebProvider } from '../../providers/whatsapp-web-provider.ts';
import type { HistorySyncService } from '../../services/history/history-sync.ts';
import type { PhoneHistoryService } from '../../services/history/import/import-service.ts';
import { type AccountCheck, ownedAccount } from '../accounts/owned-account.ts';

/**
 * The services are narrowed to the methods called here, so a test has to supply no more than
 * those.
 */
interface HistorySyncNeeds extends AccountCheck {
  repository: Repository;
  historySync: Pick<HistorySyncService, 'status' | 'cancel'>;
  phoneHistory: Pick<PhoneHistoryService, 'results'>;
  whatsAppWeb: Pick<WhatsAppWebProvider, 'requestInitialHistory' | 'requestEarlierHistory'>;
  officialOnly: boolean;
}

/** What the phones have handed over of their earlier chats, and asking them for more. */
export function historySyncRoutes(needs: HistorySyncNeeds): Router {
  const { repository, historySync, phoneHistory, whatsAppWeb } = needs;
  const router = Router();
  router.get(
    '/accounts/:id/history-sync',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      response.json(await historySync.status(id));
    }),
  );
  router.post(
    '/accounts/:id/history-sync',
    asyncRoute(async (request, response) => {
      const account = await ownedAccount(needs, request, routeParam(request.params.id));
      // The provider is looked at only after ownedAccount has returned the account, and before
      // anything is asked of the phone.
      refuseWithoutPhone(account, needs);
      response.json(await whatsAppWeb.requestInitialHistory(account.id));
    }),
  );
  router.post(
    '/accounts/:id/history-sync/cancel',
    asyncRoute(async (request, response) => {
      // There is no refusal by provider here, so a sync can be cancelled even where officialOnly
      // would forbid starting one.
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      response.json(await historySync.cancel(id));
    }),
  );
  router.post(
    '/conversations/:id/history-sync',
    asyncRoute(async (request, response) => {
      const id = routeParam(request.params.id);
      const conversation = await repository.getConversation(ownerOf(request), id);
      // A conversation that the lookup doesn't find for this owner ends in a 404 before any
      // account is checked.
      if (!conversation) throw new DomainError('CONVERSATION_NOT_FOUND', 404, '会话不存在');
      const account = await ownedAccount(needs, request, conversation.accountId);
      refuseWithoutPhone(account, needs);
      response.json(await whatsAppWeb.requestEarlierHistory(account.id, id));
    }),
  );
  router.get(
    '/history-tasks',
    asyncRoute(async (request, response) => {
      const owner = ownerOf(request);
      const accounts = await repository.listAccounts(owner);
      // The scope is a key for the set of accounts: sorting makes it independent of the order they
      // are listed in, so ids b and a give "a:b", and no accounts give an empty string. The
      // statuses are fetched at the same time and keep the order of the list; if one fails, the
      // whole answer fails.
      const tasks: HistoryTasks = {
        scope: accounts
          .map(({ id }) => id)
          .sort()
          .join(':'),
        accounts: await Promise.all(
          accounts.map(async ({ id, name, provider, status }) => ({
            id,
            name,
            provider,
            status,
            sync: await historySync.status(id),
          })),
        ),
        imports: await phoneHistory.results(owner),
      };
      response.json(tasks);
    }),
  );
  return router;
}

/**
 * Checks that history can be asked of a phone, and throws if not. The provider comes first, so an
 * account of another kind gets the 409 in every environment.
 */
function refuseWithoutPhone({ provider }: Account, { officialOnly }: { officialOnly: boolean }): void {
  if (provider !== 'whatsapp_web') {
    const message = '此同步入口仅用于手机关联的 WhatsApp 账号';
    throw new DomainError('HISTORY_PROVIDER_UNSUPPORTED', 409, message);
  }
  // Reached only by whatsapp_web accounts: one may still be stored where the phone channel is
  // switched off, and it is then refused with a 403.
  if (officialOnly) throw new DomainError('UNOFFICIAL_PROVIDER_DISABLED', 403, '此环境未启用手机关联通道');
}
