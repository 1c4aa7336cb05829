import { createHmac, timingSafeEqual } from 'node:crypto';
import { z } from 'zod';

/** Who a request acts for: `userId` owns every record that it touches. */
export interface CrmIdentity {
  userId: string;
  authVersion: number;
}

const headerSchema = z.object({ alg: z.literal('HS256') });

const claimsSchema = z.object({
  iss: z.literal('velmora-crm'),
  aud: z.literal('velmora-crm-web'),
  sub: z.string().min(1),
  exp: z.number(),
  nbf: z.number().optional(),
  ver: z.coerce.number().optional(),
});

/** Who logged in to the CRM, by the session token that it signed with the shared secret. */
export function verifyCrmToken(secret: string | undefined, token: string): CrmIdentity | null {
  const [header = '', claims = '', signature = '', ...more] = token.split('.');
  if (!secret || more.length > 0 || !isSigned(`${header}.${claims}`, signature, secret)) return null;
  if (!headerSchema.safeParse(readPart(header)).success) return null;
  const { data } = claimsSchema.safeParse(readPart(claims));
  const now = Math.floor(Date.now() / 1000);
  if (!data || data.exp <= now || (data.nbf ?? now) > now) return null;
  return { userId: data.sub, authVersion: data.ver || 1 };
}

const TOKEN_SECONDS = 10 * 60;

/** Who asks, as the CRM wants it: it takes the token for a login of that user. */
export function crmIdentityToken(secret: string, userId: string): string {
  const iat = Math.floor(Date.now() / 1000);
  const claims = {
    ver: 1,
    sub: userId,
    iss: 'velmora-crm',
    aud: 'velmora-crm-web',
    iat,
    exp: iat + TOKEN_SECONDS,
  };
  const content = [{ alg: 'HS256', typ: 'JWT' }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.');
  return `${content}.${createHmac('sha256', secret).update(content).digest('base64url')}`;
}

function isSigned(content: string, signature: string, secret: string): boolean {
  const expected = createHmac('sha256', secret).update(content).digest();
  const given = Buffer.from(signature, 'base64url');
  return given.length === expected.length && timingSafeEqual(given, expected);
}

function readPart(part: string): unknown {
  try {
    return JSON.parse(Buffer.from(part, 'base64url').toString());
  } catch {
    return null;
  }
}
