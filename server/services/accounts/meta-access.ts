import { createHash, randomBytes } from 'node:crypto';
import type { MetaAppInput, MetaConfigurationInput } from '../../../shared/accounts/account-inputs.ts';
import type { MetaApp, MetaConfiguration } from '../../../shared/accounts/channel-access.ts';
import { DomainError } from '../../../shared/domain-error.ts';
import type { Account } from '../../../shared/types.ts';
import { isUniqueViolation } from '../../db/engine/unique-violation.ts';
import type { Repository } from '../../db/repository.ts';
import type { ProviderManager } from '../../providers/provider-manager.ts';
import type { EncryptionService } from '../../security/encryption.ts';
import { secretMask } from '../../security/secret-mask.ts';

// An owner's way to Meta: the app whose webhooks reach us, and the number behind each account.

export interface MetaAccessNeeds {
  repository: Repository;
  encryption: EncryptionService;
  channels: Pick<ProviderManager, 'disconnect'>;
}

/** Adds an app. An app belongs to one owner, whose webhook key its address carries. */
export async function createMetaApp(
  { repository, encryption }: Pick<MetaAccessNeeds, 'repository' | 'encryption'>,
  owner: string,
  { name, appId, appSecret, verifyToken }: MetaAppInput,
): Promise<MetaApp> {
  const app = await refuseTaken(
    repository.createMetaApp({
      name,
      appId,
      appSecretCipher: encryption.encrypt(appSecret),
      appSecretMask: secretMask(appSecret),
      verifyTokenDigest: createHash('sha256').update(verifyToken).digest('hex'),
      verifyTokenMask: secretMask(verifyToken),
      webhookKey: randomBytes(24).toString('base64url'),
      ownerUserId: owner,
    }),
    new DomainError('META_APP_EXISTS', 409, 'A Meta App configuration with this App ID already exists'),
  );
  await repository.audit('meta.app.created', 'meta_app', app.id, 'success', { appId });
  return app;
}

/** Gives the account another number or token. It sends again only once it is connected with them. */
export async function saveMetaConfiguration(
  { repository, encryption, channels }: MetaAccessNeeds,
  owner: string,
  account: Account,
  input: MetaConfigurationInput,
): Promise<MetaConfiguration> {
  const { appConfigId, wabaId, phoneNumberId, accessToken, graphApiVersion } = input;
  if (!(await repository.getMetaApp(owner, appConfigId))) {
    throw new DomainError('META_APP_NOT_FOUND', 404, 'Meta App configuration not found');
  }
  const numberInUse = new DomainError(
    'META_PHONE_NUMBER_IN_USE',
    409,
    'This Meta Phone Number ID is already assigned to another account',
  );
  const assigned = await repository.getMetaCredentialByPhoneNumberId(phoneNumberId);
  if (assigned && assigned.accountId !== account.id) throw numberInUse;
  // A connect under way would otherwise end by enabling the new credential, which it has not checked.
  if (['connecting', 'connected'].includes(account.status)) await channels.disconnect(account.id);
  const configuration = await refuseTaken(
    repository.upsertMetaConfiguration({
      accountId: account.id,
      appConfigId,
      wabaId,
      phoneNumberId,
      accessTokenCipher: encryption.encrypt(accessToken),
      accessTokenMask: secretMask(accessToken),
      graphApiVersion,
    }),
    numberInUse,
  );
  // The phone is told when a number first comes online.
  const isOtherNumber = account.lastConnectedAt && !assigned;
  await repository.updateAccountStatus(account.id, 'unconfigured', isOtherNumber ? { phone: '' } : {});
  const details = { appConfigId, phoneNumberId, graphApiVersion };
  await repository.audit('meta.configuration.updated', 'account', account.id, 'success', details);
  return configuration;
}

/** Another owner, or a faster request, may hold the unique value. */
async function refuseTaken<Result>(write: Promise<Result>, refusal: DomainError): Promise<Result> {
  try {
    return await write;
  } catch (error) {
    throw isUniqueViolation(error) ? refusal : error;
  }
}
