import { type FormData, fetch, type Response } from 'undici';
import type { Account } from '../../../shared/types.ts';
import type { MetaCredentialSecret } from '../../db/accounts/meta-credentials.ts';
import { tellChatTime } from '../../db/chat-time.ts';
import { GRAPH_API_URL } from '../../network/meta-addresses.ts';
import { openSecret } from '../../security/encryption.ts';
import type { MetaChannel } from './channel.ts';

/** The number in whose name the Graph API is asked. */
export interface GraphCaller {
  account: Account;
  credential: MetaCredentialSecret;
}

export interface GraphRequest {
  resource: string;
  limitMs: number;
  /** With one of these it is a POST. */
  json?: object;
  form?: FormData;
}

/** Asks the Graph API. The request leaves at once, and its time limit covers the reading of the answer too. */
export async function askGraph(
  { needs, closing }: MetaChannel,
  { account, credential }: GraphCaller,
  { resource, limitMs, json, form }: GraphRequest,
): Promise<Response> {
  const base = needs.config.metaGraphBaseUrl ?? GRAPH_API_URL;
  const url = `${base}/${credential.graphApiVersion}/${resource}`;
  const body = json ? JSON.stringify(json) : form;
  const response = await fetch(url, {
    ...(body && { method: 'POST', body }),
    headers: {
      authorization: `Bearer ${openSecret(needs.encryption, credential.accessTokenCipher)}`,
      ...(json && { 'content-type': 'application/json' }),
    },
    signal: AbortSignal.any([closing.signal, AbortSignal.timeout(limitMs)]),
    ...needs.network.metaInit(account.ownerUserId ?? 'u_admin', url),
  });
  tellChatTime(Date.parse(response.headers.get('date') ?? ''));
  // A refusal counts by its status alone: its words may hold anything.
  if (!response.ok) await response.body?.cancel();
  return response;
}
