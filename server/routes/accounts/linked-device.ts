import { type Request, Router } from 'express';
import { loginPauseSchema, pairingSchema } from '../../../shared/accounts/account-inputs.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Account } from '../../../shared/types.ts';
import type { Repository } from '../../db/repository.ts';
import { ownerOf } from '../../http/owner.ts';
import { asyncRoute, routeParam } from '../../http/route.ts';
import type { WhatsAppWebProvider } from '../../providers/whatsapp-web-provider.ts';
import type { ContactAvatars } from '../../services/contacts/contact-avatars.ts';
import { type AccountCheck, ownedAccount } from './owned-account.ts';

export interface LoginState {
  whatsAppWeb: Pick<WhatsAppWebProvider, 'connectionInfo'>;
}

/** The account as its owner sees it, with the state of its login. */
export function withLoginState({ whatsAppWeb }: LoginState, account: Account): Account {
  const connectionInfo = account.provider === 'whatsapp_web' && whatsAppWeb.connectionInfo(account.id);
  return connectionInfo ? { ...account, connectionInfo } : account;
}

interface LinkedDeviceNeeds extends AccountCheck {
  repository: Repository;
  whatsAppWeb: Pick<WhatsAppWebProvider, 'connectionInfo' | 'pauseLogin' | 'restart' | 'requestPairingCode'>;
  avatars: Pick<ContactAvatars, 'localPath'>;
  officialOnly: boolean;
}

/** Linking a number with its phone, and the pictures that come with it. */
export function linkedDeviceRoutes(needs: LinkedDeviceNeeds): Router {
  const { repository, whatsAppWeb, avatars } = needs;
  const router = Router();

  async function linkableAccount(request: Request, unsupported = '当前账号不支持设备关联'): Promise<Account> {
    const account = await ownedAccount(needs, request, routeParam(request.params.id));
    if (account.provider === 'whatsapp_web') return account;
    throw new DomainError('PAIRING_PROVIDER_UNSUPPORTED', 422, unsupported);
  }
  async function shownAccount(request: Request, id: string): Promise<Account | null> {
    const account = await repository.getAccount(ownerOf(request), id);
    return account && withLoginState(needs, account);
  }

  router.post(
    '/accounts/:id/pause-login',
    asyncRoute(async (request, response) => {
      const { id } = await linkableAccount(request);
      const { retryOnly } = loginPauseSchema.parse(request.body ?? {});
      await whatsAppWeb.pauseLogin(id, retryOnly);
      response.json(await shownAccount(request, id));
    }),
  );
  router.post(
    '/accounts/:id/refresh-login',
    asyncRoute(async (request, response) => {
      const { id, status } = await linkableAccount(request);
      refuseOfficialOnly(needs);
      if (status === 'connected') throw new DomainError('ACCOUNT_ALREADY_CONNECTED', 409, '账号已连接');
      await whatsAppWeb.restart(id);
      response.status(202).json(await shownAccount(request, id));
    }),
  );
  router.post(
    '/accounts/:id/pairing-code',
    asyncRoute(async (request, response) => {
      const { id } = await linkableAccount(request, '当前账号不支持电话号码关联');
      refuseOfficialOnly(needs);
      const { phone } = pairingSchema.parse(request.body);
      response.json(await whatsAppWeb.requestPairingCode(id, phone));
    }),
  );
  router.get(
    '/accounts/:id/avatar',
    asyncRoute(async (request, response) => {
      const { id } = await ownedAccount(needs, request, routeParam(request.params.id));
      const { jid } = request.query;
      const path = await avatars.localPath(ownerOf(request), id, typeof jid === 'string' ? jid : '');
      response.set('Cache-Control', 'private, max-age=3600');
      if (!path) {
        response.status(404).end();
        return;
      }
      // The folder lies below `.data`, and the address changes with the picture.
      response.type('image/jpeg').sendFile(path, { dotfiles: 'allow', cacheControl: false });
    }),
  );
  return router;
}

function refuseOfficialOnly({ officialOnly }: { officialOnly: boolean }): void {
  if (!officialOnly) return;
  const message = 'WhatsApp Web is disabled because this runtime accepts official WhatsApp channels only';
  throw new DomainError('UNOFFICIAL_PROVIDER_DISABLED', 403, message);
}
