import { expect, test } from 'vitest';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';
import { staleKeysFor } from './stale-keys.ts';

test.each<[RealtimeEventType, string]>([
  ['message.received', 'accounts conversations crm-overview messages today-coach'],
  ['translation.completed', 'accounts conversations messages'],
  ['translation.preference.changed', 'accounts conversations messages translation-preference'],
  ['conversation.analysis.completed', 'accounts conversations crm-overview intelligence'],
  ['conversation.upserted', 'accounts conversations crm-overview'],
  ['crm.contact.created', 'accounts contacts conversations crm-contacts crm-overview'],
  ['history.sync.changed', 'accounts contacts conversations history-sync messages'],
  ['integration.preference.changed', 'accounts integration-preference meta-apps meta-configurations'],
  ['sending.queued', 'accounts'],
])('%s makes stale: %s', (event, families) => {
  expect(staleKeysFor(event).flat().sort().join(' ')).toBe(families);
});
