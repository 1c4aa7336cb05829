import { createHmac } from 'node:crypto';

/** A login as the CRM signs it, valid for an hour. */
export function sessionToken(
  secret: string,
  userId: string,
  changes: { alg?: string; claims?: Record<string, unknown> } = {},
): string {
  const header = { alg: changes.alg ?? 'HS256', typ: 'JWT' };
  const claims = {
    iss: 'velmora-crm',
    aud: 'velmora-crm-web',
    sub: userId,
    exp: Math.floor(Date.now() / 1000) + 3600,
    ...changes.claims,
  };
  const content = [header, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');
  return `${content}.${createHmac('sha256', secret).update(content).digest('base64url')}`;
}
