import type { Account } from '../types.ts';

// Which channel an owner's accounts use, their access to Meta, and who takes a new lead.

export interface IntegrationPreference {
  strategy: 'free_first' | 'official_first' | 'hybrid';
  defaultProvider: 'whatsapp_web' | 'meta';
  updatedAt: string;
}

/** A Meta developer app; its secrets are shown as masks only. */
export interface MetaApp {
  id: string;
  name: string;
  appId: string;
  appSecretMask: string;
  verifyTokenMask: string;
  webhookKey: string;
  webhookPath: string;
  createdAt: string;
  updatedAt: string;
}

/** What binds an account to a Meta app and a number of the Cloud API. */
export interface MetaConfiguration {
  accountId: string;
  appConfigId: string;
  appName: string;
  wabaId: string;
  phoneNumberId: string;
  accessTokenMask: string;
  graphApiVersion: string;
  displayPhoneNumber: string | null;
  verifiedName: string | null;
  qualityRating: string | null;
  lastVerifiedAt: string | null;
  lastWebhookAt: string | null;
  updatedAt: string;
}

/** Which account takes a new lead. An empty lead type or region fits every lead. */
export interface RoutingRule {
  id: string;
  name: string;
  leadType: string;
  region: string;
  preferredAccountId: string;
  fallbackAccountId: string | null;
  /** Lower comes first. */
  priority: number;
  enabled: boolean;
  createdAt: string;
  updatedAt: string;
}

export interface RoutingResolution {
  rule: RoutingRule | null;
  preferred: Account | null;
  fallback: Account | null;
  account: Account | null;
  selectionReason: 'preferred_online' | 'fallback_online' | 'no_online_account' | null;
}
