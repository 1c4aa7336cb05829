import { DomainError } from '../../../shared/domain-error.ts';
import { type AccountStatus, isE164PhoneNumber } from '../../../shared/types.ts';
import { takenNumber } from '../taken-number.ts';
import type { MetaChannel } from './channel.ts';
import { askGraph, type GraphCaller } from './graph-api.ts';

/** Refusals that only another credential ends; after any other, the same one may work later. */
const credentialFaults = ['META_CREDENTIAL_INVALID', 'META_PHONE_NUMBER_MISMATCH', 'META_WABA_MISMATCH'];

const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 300_000;

/** Meta could not be asked, or was too busy to answer: the same check may succeed in a moment. */
class MetaUnreachable extends DomainError {
  constructor(message: string) {
    super('META_GRAPH_UNAVAILABLE', 502, message);
  }
}

/** Lets the account send, once Meta has confirmed its credential. A later connect or disconnect overtakes this one. */
export async function connect(channel: MetaChannel, accountId: string, attempt = 1): Promise<void> {
  const { repository } = channel.needs;
  const epoch = nextEpoch(channel, accountId);
  const write = (task: () => Promise<void>) =>
    channel.statusWrites.run(accountId, async () => {
      if (channel.connectionEpochs.get(accountId) === epoch) await task();
    });
  const account = await channel.account(accountId);
  const credential = await repository.getMetaCredentialSecret(accountId);
  if (!credential) throw new DomainError('META_NOT_CONFIGURED', 409, 'Meta account is not configured');
  const caller = { account, credential };
  try {
    await write(() => showStatus(channel, accountId, 'connecting'));
    const number = await checkNumber(channel, caller);
    await checkBusinessAccount(channel, caller);
    const phone = normalizeDisplayPhone(number.display_phone_number);
    const taken = phone && (await takenNumber(repository, account, phone));
    if (taken) throw taken;
    await write(async () => {
      await repository.updateMetaVerification({
        accountId,
        enabled: true,
        displayPhoneNumber: number.display_phone_number,
        verifiedName: number.verified_name,
        qualityRating: number.quality_rating,
      });
      channel.connected.add(accountId);
      await showStatus(channel, accountId, 'connected', { phone });
    });
  } catch (error) {
    const refusal =
      error instanceof DomainError ? error : new MetaUnreachable('Meta Graph API validation request failed');
    const { code, message } = refusal;
    await write(async () => {
      channel.connected.delete(accountId);
      let status: AccountStatus = credentialFaults.includes(code) ? 'credential_invalid' : 'degraded';
      if (credential.sendingEnabled && refusal instanceof MetaUnreachable) {
        // The number was online. Its customers go on writing to it, and their messages are taken.
        status = 'connecting';
        retryLater(channel, accountId, attempt);
      } else {
        await repository.updateMetaVerification({ accountId, enabled: false, error: message });
      }
      await showStatus(channel, accountId, status, { error: message });
      throw refusal;
    });
  }
}

export async function disconnect(channel: MetaChannel, accountId: string): Promise<void> {
  await channel.account(accountId);
  nextEpoch(channel, accountId);
  await channel.statusWrites.run(accountId, async () => {
    channel.connected.delete(accountId);
    await channel.needs.repository.setMetaSendingEnabled(accountId, false);
    await showStatus(channel, accountId, 'logged_out');
  });
}

/** Connects again, ever later, unless somebody connects or disconnects the account before. */
function retryLater(channel: MetaChannel, accountId: string, attempt: number): void {
  const epoch = channel.connectionEpochs.get(accountId);
  channel.clock.after(Math.min(LAST_RETRY_MS, FIRST_RETRY_MS * 2 ** (attempt - 1)), () => {
    if (channel.connectionEpochs.get(accountId) !== epoch) return;
    connect(channel, accountId, attempt + 1).catch((error) => {
      // The database was away.
      if (!(error instanceof DomainError)) retryLater(channel, accountId, attempt + 1);
    });
  });
}

/** From here on a connect that is under way changes nothing any more. */
function nextEpoch({ connectionEpochs }: MetaChannel, accountId: string): number {
  const epoch = (connectionEpochs.get(accountId) ?? 0) + 1;
  connectionEpochs.set(accountId, epoch);
  return epoch;
}

async function showStatus(
  { needs: { repository, publish } }: MetaChannel,
  accountId: string,
  status: AccountStatus,
  details: { phone?: string | null; error?: string } = {},
): Promise<void> {
  const account = await repository.updateAccountStatus(accountId, status, details);
  publish('account.connection.changed', accountId, account);
}

interface NumberReply {
  id?: string;
  display_phone_number?: string;
  verified_name?: string;
  quality_rating?: string;
}

async function checkNumber(channel: MetaChannel, caller: GraphCaller): Promise<NumberReply> {
  const { phoneNumberId } = caller.credential;
  const fields = 'id,display_phone_number,verified_name,quality_rating';
  const number = await check<NumberReply>(
    channel,
    caller,
    `${phoneNumberId}?${new URLSearchParams({ fields })}`,
    'Meta Graph API',
  );
  if (number.id !== phoneNumberId) {
    const message = 'Meta Phone Number ID validation mismatch';
    throw new DomainError('META_PHONE_NUMBER_MISMATCH', 422, message);
  }
  return number;
}

async function checkBusinessAccount(channel: MetaChannel, caller: GraphCaller): Promise<void> {
  const { wabaId, phoneNumberId } = caller.credential;
  const { data = [] } = await check<{ data?: { id?: string }[] }>(
    channel,
    caller,
    `${wabaId}/phone_numbers?${new URLSearchParams({ fields: 'id', limit: '100' })}`,
    'Meta WABA',
  );
  if (!data.some(({ id }) => id === phoneNumberId)) {
    const message = 'Meta Phone Number ID does not belong to the configured WABA';
    throw new DomainError('META_WABA_MISMATCH', 422, message);
  }
}

async function check<Reply>(
  channel: MetaChannel,
  caller: GraphCaller,
  resource: string,
  subject: string,
): Promise<Reply> {
  const response = await askGraph(channel, caller, { resource, limitMs: 15_000 });
  if (response.ok) return (await response.json()) as Reply;
  const { status } = response;
  const message = `${subject} validation failed (HTTP ${status})`;
  if (status === 408 || status === 429 || status >= 500) throw new MetaUnreachable(message);
  const isRefused = status === 401 || status === 403;
  throw isRefused
    ? new DomainError('META_CREDENTIAL_INVALID', 422, message)
    : new DomainError('META_GRAPH_UNAVAILABLE', 502, message);
}

/** Meta writes numbers for people: "+86 138-0013-8000". */
function normalizeDisplayPhone(display = ''): string | null {
  const phone = `+${display.replace(/\D/g, '')}`;
  return isE164PhoneNumber(phone) ? phone : null;
}
