import type { Database } from '../engine/database.ts';
import type { SchemaVersion } from './schema-version.ts';
import { liveMessageIndex } from './versions/44-live-message-index.ts';
import { saleSignalIndex } from './versions/45-sale-signal-index.ts';
import { receptionTables } from './versions/46-reception.ts';
import { longSettings } from './versions/47-long-settings.ts';
import { documentFacts } from './versions/48-document-facts.ts';
import { withdrawnFollowups } from './versions/49-withdrawn-followups.ts';
import { longTexts } from './versions/50-long-texts.ts';
import { quantityPricing } from './versions/51-quantity-pricing.ts';
import { saleSignalBlanks } from './versions/52-sale-signal-blanks.ts';
import { crmContactOwners } from './versions/53-crm-contact-owners.ts';
import { customerIndexes } from './versions/54-customer-indexes.ts';
import { revisionsGiven } from './versions/55-revisions-given.ts';
import { correctedNumbers } from './versions/56-corrected-numbers.ts';
import { newChatLocks } from './versions/57-new-chat-locks.ts';
import { hiddenAddresses } from './versions/58-hidden-addresses.ts';
import { profileNames } from './versions/59-profile-names.ts';
import { reactionEvents } from './versions/60-reaction-events.ts';
import { typedNames } from './versions/61-typed-names.ts';
import { mysqlVersions } from './versions-1-43/mysql/versions-22-43.ts';
import { postgresVersions } from './versions-1-43/postgres/versions.ts';

/** Those after 43, in their order. Each is written once for all engines, in a file of its own. */
const newVersions: readonly SchemaVersion[] = [
  liveMessageIndex,
  saleSignalIndex,
  receptionTables,
  longSettings,
  documentFacts,
  withdrawnFollowups,
  longTexts,
  quantityPricing,
  saleSignalBlanks,
  crmContactOwners,
  customerIndexes,
  revisionsGiven,
  correctedNumbers,
  newChatLocks,
  hiddenAddresses,
  profileNames,
  reactionEvents,
  typedNames,
];

/** All versions in the order in which they are applied. Numbers and names are the same on every engine. */
export const versionsFor = (kind: Database['kind']): readonly SchemaVersion[] => [
  ...(kind === 'mysql' ? mysqlVersions : postgresVersions),
  ...newVersions,
];

export const latestSchemaVersion = Math.max(...versionsFor('embedded').map(({ version }) => version));
