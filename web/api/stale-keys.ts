import type { QueryKey } from '@tanstack/react-query';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';

/** Every rule that fits an event adds its families. */
const rules: { event: RegExp; stale: string[] }[] = [
  { event: /^/, stale: ['accounts'] },
  { event: /^reception\.changed$/, stale: ['reception'] },
  { event: /^(message|conversation|contact|crm)\./, stale: ['crm-overview'] },
  { event: /^message\./, stale: ['today-coach'] },
  { event: /^(message|translation)\./, stale: ['messages', 'conversations'] },
  { event: /^conversation\.(analysis\.|workflow\.updated$)/, stale: ['intelligence'] },
  { event: /^conversation\./, stale: ['conversations'] },
  { event: /^history\.sync\.changed$/, stale: ['history-sync', 'conversations', 'messages', 'contacts'] },
  { event: /^(contact|crm)\./, stale: ['conversations', 'contacts', 'crm-contacts'] },
  { event: /^translation\.preference\.changed$/, stale: ['translation-preference'] },
  { event: /^auto\.chat\./, stale: ['auto-chat-drafts', 'messages', 'conversations'] },
  { event: /^(integration|meta)\./, stale: ['integration-preference', 'meta-apps', 'meta-configurations'] },
];

/** What an event of the server makes stale, each family once. */
export function staleKeysFor(eventType: RealtimeEventType): QueryKey[] {
  const families = new Set(rules.filter(({ event }) => event.test(eventType)).flatMap(({ stale }) => stale));
  return [...families].map((family) => [family]);
}
