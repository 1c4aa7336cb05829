import { readStored, writeStored } from '../browser-storage.ts';
import { loginCountryCodes } from './login-phone.ts';

// What this browser remembers of linking numbers.

const riskKey = (accountId: string) => `vorn.login-risk.v1:${accountId}`;
const countryKey = 'vorn.login-country-code.v1';

/** Whether the user said that they know the risk of the unofficial channel, for this account. */
export function loginRiskAccepted(accountId: string | undefined): boolean {
  return accountId !== undefined && readStored(riskKey(accountId)) === 'accepted';
}

/** Says whether the browser kept it. */
export function rememberLoginRisk(accountId: string): boolean {
  return writeStored(riskKey(accountId), 'accepted');
}

export function storedLoginCountryCode(): string {
  const stored = readStored(countryKey);
  return loginCountryCodes.find(({ code }) => code === stored)?.code ?? '+86';
}

export function saveLoginCountryCode(countryCode: string): void {
  writeStored(countryKey, countryCode);
}
