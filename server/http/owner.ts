import type { Request } from 'express';
import { DomainError } from '../../shared/domain-error.ts';
import type { CrmIdentity } from '../security/session-token.ts';

declare global {
  // The framework's own way to add a member to its requests.
  namespace Express {
    interface Request {
      crmIdentity?: CrmIdentity;
    }
  }
}

/** The only source of an owner for a route. Never empty: a query without an owner would read everybody's records. */
export function ownerOf(request: Request): string {
  const owner = request.crmIdentity?.userId.trim();
  if (!owner) throw new DomainError('AUTH_REQUIRED', 401, '请先登录');
  return owner;
}
