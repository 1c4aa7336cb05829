/**
 * The records of accounts, contacts, conversations and messages as the server answers and the page reads them.
 * Every time is ISO 8601 UTC text with milliseconds. New records stand in the folder of their noun.
 */

/** A phone number in full: a country code is never guessed. */
export const E164_PHONE_PATTERN = /^\+[1-9][0-9]{7,14}$/;

export function isE164PhoneNumber(value: string): boolean {
  return E164_PHONE_PATTERN.test(value);
}

export type Provider = 'whatsapp_web' | 'meta' | 'demo';

export type AccountStatus =
  | 'unconfigured'
  | 'connecting'
  | 'waiting_qr'
  | 'connected'
  | 'reconnecting'
  | 'degraded'
  | 'credential_invalid'
  | 'logged_out';

/** One linked WhatsApp number. Contacts, conversations and messages belong to its owner. */
export interface Account {
  id: string;
  ownerUserId: string | null;
  name: string;
  provider: Provider;
  phone: string | null;
  avatarUrl: string | null;
  status: AccountStatus;
  purposeLabel: string;
  leadTypes: string[];
  region: string;
  /** Lower comes first. */
  priority: number;
  /** Whether the user accepted the risk of the unofficial channel. */
  riskAccepted: boolean;
  lastConnectedAt: string | null;
  lastEventAt: string | null;
  lastError: string | null;
  qrDataUrl: string | null;
  /** WhatsApp has locked the account for first messages to strangers; null once that is over. */
  newChatsLockedUntil: string | null;
  createdAt: string;
  updatedAt: string;
  /** Never stored; only accounts of WhatsApp Web carry it. */
  connectionInfo?: ConnectionInfo;
}

/** How far a login or reconnection of a WhatsApp Web account has come. */
export interface ConnectionInfo {
  loginExpiresAt?: string;
  qrExpiresAt?: string;
  pairingExpiresAt?: string;
  retryAt?: string;
  retryAttempt?: number;
  automaticStopped?: boolean;
  /** The phone accepted the link, and the channel connects once more to complete it. */
  finishingLink?: boolean;
  /** WhatsApp has retired the QR code that was scanned: the phone has to scan the one that is shown since. */
  codeRenewed?: boolean;
  /** WhatsApp links this phone only with a passkey, which we can't offer. */
  needsPasskey?: boolean;
  connectTimeoutMs?: number;
}

export type ContactOrigin =
  'whatsapp_sync' | 'inbound_message' | 'manual' | 'crm_import' | 'history_import' | 'imported';

/** One party as one account's channel knows it; the customer behind it may have contacts on several accounts. */
export interface Contact {
  id: string;
  accountId: string;
  /** The address on the channel. */
  providerContactId: string;
  /** The one in the address book of the user's phone, else what the contact calls itself. */
  displayName: string;
  alias: string;
  /** What the contact calls itself on the channel; empty while that is not known. */
  profileName: string;
  /** Under which the user added it by hand: documents name it so. Empty for all others. */
  typedName: string;
  /** Empty while nobody has told it: of an imported chat, or of somebody who hides it. */
  phone: string;
  company: string;
  customerId: string | null;
  crmContactId: string | null;
  avatarUrl: string | null;
  /** The channel on which it is; how the customer was won is not known. */
  source: Provider;
  /** How it came among the contacts. */
  origin: ContactOrigin;
  lastSeenAt: string | null;
  createdAt: string;
  updatedAt: string;
}

/** An entry of the workbench's own customer list, one for each phone number. */
export interface CrmContact {
  id: string;
  phone: string;
  name: string;
  source: Provider | 'velmora_crm';
  sourceContactId: string;
  createdAt: string;
}

/** A contact that was just added, with its chat. */
export interface ProvisionedContact {
  contact: Contact;
  conversation: Conversation;
  /** The entry that the contact was made from or that was made for it. */
  crmContact: CrmContact | null;
}

export type ConversationStage = 'first_contact' | 'inquiry' | 'quoting' | 'sample' | 'negotiation' | 'silent';

/** `active` is neither removed from the list nor archived. */
export type ConversationView = 'active' | 'archived' | 'removed' | 'all';

export type MessageDirection = 'inbound' | 'outbound';

/** The chat of one account with one contact. */
export interface Conversation {
  id: string;
  accountId: string;
  contactId: string;
  providerConversationId: string;
  /** The alias, else the display name, else the phone. */
  contactName: string;
  contactAlias: string;
  contactDisplayName: string;
  contactPhone: string;
  contactAvatarUrl: string | null;
  unreadCount: number;
  lastMessage: string | null;
  lastMessageAt: string | null;
  /** This and the next two leave out revoked and imported messages. */
  lastDirection: MessageDirection | null;
  lastInboundAt: string | null;
  lastOutboundMessage: string | null;
  nextAction: string;
  dueAt: string | null;
  /** Nobody has planned anything yet: both come from the last analysis. */
  isStepSuggested: boolean;
  nextActionStatus: 'pending' | 'completed';
  stageOverride: ConversationStage | null;
  imported: boolean;
  hiddenAt: string | null;
  archivedAt: string | null;
  createdAt: string;
  updatedAt: string;
}

/** `unknown` may have left and is never sent again by itself. */
export type MessageStatus =
  'queued' | 'sending' | 'unknown' | 'accepted' | 'sent' | 'delivered' | 'read' | 'failed';

export interface Message {
  id: string;
  accountId: string;
  conversationId: string;
  providerMessageId: string | null;
  /** The sender's key: the same one never makes a second message. */
  clientMessageId: string | null;
  direction: MessageDirection;
  /** `text` or the kind of attachment in the channel's words. */
  messageType: string;
  body: string;
  status: MessageStatus;
  sourceLanguage: string | null;
  occurredAt: string;
  createdAt: string;
  revokedAt: string | null;
  imported: boolean;
  importSender: string | null;
  draftSource: string | null;
  media: MessageMedia | null;
  translations: Translation[];
}

export interface MessageMedia {
  fileName: string;
  mimeType: string;
  sizeBytes: number;
  /** Whether a local copy exists. */
  available: boolean;
  expiresAt: string | null;
}

export interface MediaRetentionPolicy {
  mode: 'immediate' | 'days';
  days: number;
  updatedAt: string;
}

export interface Translation {
  id: string;
  messageId: string;
  sourceLanguage: string | null;
  targetLanguage: string;
  profileId: string;
  model: string;
  trigger: 'automatic' | 'manual';
  status: 'pending' | 'translated' | 'failed';
  translatedText: string | null;
  editedByUser: boolean;
  error: string | null;
  tokenUsage: number;
  createdAt: string;
  updatedAt: string;
}

export interface TranslationPreference {
  autoTranslate: boolean;
  targetLanguage: string;
  /** Nothing means the owner's default model service. */
  providerId: string | null;
  crmAutoCreate: boolean;
  showTranslationSource: boolean;
}
