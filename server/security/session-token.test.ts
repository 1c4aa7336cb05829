import { expect, test } from 'vitest';
import { sessionToken } from '../../test/builders/session-token.ts';
import { verifyCrmToken } from './session-token.ts';

const now = () => Math.floor(Date.now() / 1000);

test.each([
  ['as the CRM signs it', {}, 1],
  ['with an auth version', { claims: { ver: 3 } }, 3],
  ['with auth version 0', { claims: { ver: 0 } }, 1],
  ['valid from now on', { claims: { nbf: now() } }, 1],
])('takes a token %s', (_, changes, authVersion) => {
  expect(verifyCrmToken('secret', sessionToken('secret', 'u_wang', changes))).toEqual({
    userId: 'u_wang',
    authVersion,
  });
});

test.each([
  ['of another issuer', { claims: { iss: 'other' } }],
  ['for a list of audiences', { claims: { aud: ['velmora-crm-web'] } }],
  ['for nobody', { claims: { sub: '' } }],
  ['that has just expired', { claims: { exp: now() } }],
  ['that never expires', { claims: { exp: undefined } }],
  ['not valid yet', { claims: { nbf: now() + 60 } }],
  ['that names no signature', { alg: 'none' }],
  ['that names another signature', { alg: 'HS512' }],
])('refuses a token %s', (_, changes) => {
  expect(verifyCrmToken('secret', sessionToken('secret', 'u_wang', changes))).toBeNull();
});

test('refuses what the secret did not sign', () => {
  const token = sessionToken('secret', 'u_wang');
  const [header, , signature] = token.split('.');
  const [, otherClaims] = sessionToken('secret', 'u_admin').split('.');
  for (const forged of [
    `${header}.${otherClaims}.${signature}`,
    `${header}.${otherClaims}.`,
    `${token}.`,
    '',
  ]) {
    expect(verifyCrmToken('secret', forged)).toBeNull();
  }
  expect(verifyCrmToken('other', token)).toBeNull();
  expect(verifyCrmToken(undefined, token)).toBeNull();
});
