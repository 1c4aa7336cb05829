import { timingSafeEqual } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';
import type { RequestHandler } from 'express';
import type { StandaloneAuth } from '../../tools/runtime/standalone-auth.ts';
import { type CrmIdentity, verifyCrmToken } from '../security/session-token.ts';

/** Who is let in: the desktop's own page by the local token, or, without one, people who logged in to the CRM. */
export interface AccessRule {
  standalone: StandaloneAuth | null;
  crmJwtSecret: string | undefined;
}

const LOOPBACK_PEERS = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];
const SESSION_COOKIE = 'kq_session=';

/** Lets a request pass with the identity that its credentials prove, whatever else it claims. */
export function requireCrmAuth(rule: AccessRule): RequestHandler {
  return (request, response, next) => {
    if (!rule.standalone && !rule.crmJwtSecret) {
      const error = 'CRM session integration is not configured';
      response.status(503).json({ error, code: 'CRM_AUTH_NOT_CONFIGURED' });
      return;
    }
    const identity = identifyCaller(rule, request.headers, request.socket.remoteAddress);
    if (!identity) {
      const code = rule.standalone ? 'LOCAL_AUTH_REQUIRED' : 'CRM_AUTH_REQUIRED';
      response.status(401).json({ error: loginRefusal(rule), code });
      return;
    }
    request.crmIdentity = identity;
    next();
  };
}

export function loginRefusal(rule: AccessRule): string {
  return rule.standalone ? 'Local workstation authorization required' : 'CRM login required';
}

export function identifyCaller(
  rule: AccessRule,
  headers: IncomingHttpHeaders,
  remoteAddress: string | undefined,
): CrmIdentity | null {
  if (!rule.standalone) return verifyCrmToken(rule.crmJwtSecret, sessionToken(headers));
  const { authorization, origin, 'sec-fetch-site': fetchSite } = headers;
  return verifyStandaloneAccess(rule.standalone, { authorization, remoteAddress, origin, fetchSite });
}

export function verifyStandaloneAccess(
  auth: StandaloneAuth,
  caller: {
    authorization?: string | undefined;
    remoteAddress?: string | undefined;
    origin?: string | undefined;
    fetchSite?: string | string[] | undefined;
  },
): CrmIdentity | null {
  if (!LOOPBACK_PEERS.includes(caller.remoteAddress ?? '')) return null;
  if (caller.origin !== undefined && caller.origin !== auth.webOrigin) return null;
  if (caller.fetchSite === 'cross-site') return null;
  const token = bearerToken(caller.authorization) ?? '';
  if (!/^[0-9a-f]{64}$/i.test(token)) return null;
  if (!timingSafeEqual(Buffer.from(token, 'hex'), Buffer.from(auth.token, 'hex'))) return null;
  return { userId: 'u_admin', authVersion: 1 };
}

function sessionToken({ authorization, cookie = '' }: IncomingHttpHeaders): string {
  const entries = cookie.split(';').map((entry) => entry.trim());
  const session = entries.find((entry) => entry.startsWith(SESSION_COOKIE)) ?? SESSION_COOKIE;
  return bearerToken(authorization) ?? decoded(session.slice(SESSION_COOKIE.length));
}

function bearerToken(authorization = ''): string | undefined {
  return authorization.startsWith('Bearer ') ? authorization.slice('Bearer '.length).trim() : undefined;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return '';
  }
}
