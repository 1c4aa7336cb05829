import { Router } from 'express';
import { type AccountInput, accountSchema } from '../../../shared/accounts/account-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { PublishEvent } from '../../../shared/realtime-event.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import type { RealtimeHub } from '../../http/realtime-hub.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import type { AccountRemovalService } from '../../services/accounts/account-removal.ts';
import { type LoginState, withLoginState } from './linked-device.ts';
import { ownedAccount } from './owned-account.ts';

interface ChannelSwitches {
  demoProviderEnabled: boolean;
  /** Only Meta's own channel may be used. */
  officialOnly: boolean;
}

interface AccountRouteNeeds extends ChannelSwitches, LoginState {
  repository: Repository;
  channels: Pick<ProviderManager, 'connect' | 'disconnect' | 'syncContacts'>;
  removal: AccountRemovalService;
  hub: Pick<RealtimeHub, 'registerAccountOwner'>;
  publish: PublishEvent;
}

/** Linking numbers and letting go of them. */
export function accountRoutes(needs: AccountRouteNeeds): Router {
  const { repository, channels, removal, hub, publish } = needs;
  const router = Router();
  router.get(
    '/accounts',
    asyncRoute(async (request, response) => {
      const accounts = await repository.listAccounts(ownerOf(request));
      response.json(accounts.map((account) => withLoginState(needs, account)));
    }),
  );
  router.post(
    '/accounts',
    asyncRoute(async (request, response) => {
      const input = accountSchema.parse(request.body);
      refuseSwitchedOffChannel(input, needs);
      if (input.provider === 'whatsapp_web' && !input.riskAccepted) {
        response.status(400).json({ error: '创建 WhatsApp Web 账号前必须确认非官方通道风险' });
        return;
      }
      const account = await repository.createAccount({ ...input, ownerUserId: ownerOf(request) });
      hub.registerAccountOwner(account.ownerUserId, account.id);
      await repository.audit('account.created', 'account', account.id, 'success', {
        provider: account.provider,
      });
      response.status(201).json(account);
    }),
  );
  router.post(
    '/accounts/:id/connect',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      await channels.connect(id);
      const account = await repository.getAccount(ownerOf(request), id);
      response.status(202).json(account && withLoginState(needs, account));
    }),
  );
  router.post(
    '/accounts/:id/logout',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      await channels.disconnect(id);
      await repository.audit('account.logout', 'account', id, 'success');
      response.json(await repository.getAccount(ownerOf(request), id));
    }),
  );
  router.post(
    '/accounts/:id/sync/contacts',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      response.status(202).json(await channels.syncContacts(id));
    }),
  );
  router.get(
    '/accounts/:id/removal-impact',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      response.json(await removal.preview(ownerOf(request), id));
    }),
  );
  // Without the account check: a repeat after the account is gone still gets its answer.
  router.post(
    '/accounts/:id/delete-local',
    asyncRoute(async (request, response) => {
      const id = routeParam(request.params.id);
      const result = await removal.remove(ownerOf(request), id, request.body);
      publish('account.deleted', id, { id });
      response.status(result.cleanupPending ? 202 : 200).json(result);
    }),
  );
  router.delete(
    '/accounts/:id',
    asyncRoute(async (request, response) => {
      const { id, status } = await ownedAccount(needs, request, routeParam(request.params.id));
      const { routingReferences, canDelete } = await repository.accountRemovalImpact(ownerOf(request), id);
      if (routingReferences > 0) {
        const error = '此账号被路由规则引用，请先在连接设置的通道配置中调整规则，再删除账号';
        response.status(409).json({ error, routingReferences });
        return;
      }
      // An account that has to stay also stays connected.
      if (canDelete && !['unconfigured', 'logged_out'].includes(status)) await channels.disconnect(id);
      await repository.deleteAccount(ownerOf(request), id);
      await removal.forget(ownerOf(request), id);
      response.status(204).end();
    }),
  );
  return router;
}

function refuseSwitchedOffChannel({ provider }: AccountInput, switches: ChannelSwitches): void {
  if (provider === 'demo' && !switches.demoProviderEnabled) {
    const message = 'Demo Provider is disabled in this environment';
    throw new DomainError('DEMO_PROVIDER_DISABLED', 403, message);
  }
  if (provider === 'whatsapp_web' && switches.officialOnly) {
    const message =
      'WhatsApp Web account creation is disabled because this runtime accepts official WhatsApp channels only';
    throw new DomainError('UNOFFICIAL_PROVIDER_DISABLED', 403, message);
  }
}
