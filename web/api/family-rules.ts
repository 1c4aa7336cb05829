import type { QueryKey } from '@tanstack/react-query';
import type { RealtimeEvent, RealtimeEventType } from '../../shared/realtime-event.ts';

/** Writes that change several families at once. `refresh.ts` has a function for each. */
export type RefreshGroup =
  | 'customerWork'
  | 'sales'
  | 'products'
  | 'pricing'
  | 'quotationDrafts'
  | 'documents'
  | 'knowledge'
  | 'models'
  | 'reception';

type NounOf<Type> = Type extends `${infer Noun}.${string}` ? Noun : never;
/** One type of event, all of a noun, or all there are. Only the closest one that fits an event counts. */
export type EventPattern = RealtimeEventType | `${NounOf<RealtimeEventType>}.*` | '*';
type EventOf<Pattern> = Pattern extends '*'
  ? RealtimeEvent
  : Pattern extends `${infer Noun}.*`
    ? Extract<RealtimeEvent, { eventType: `${Noun}.${string}` }>
    : Extract<RealtimeEvent, { eventType: Pattern }>;

/**
 * Gives what was read as it is after the event, mostly with the record that the event carries, or nothing when only the
 * server knows. An event can come twice, and late: what was read may be newer.
 */
type EventRule<Data, Event, Thing> = (known: Data, event: Event, thing: Thing) => Data | undefined;

/** What makes a family of keys old. */
export interface FamilyRules<Data = never, Thing = never> {
  /** With "again" the server is asked each time, as it is after a lost connection: any event may have been missed. */
  events?: { readonly [Pattern in EventPattern]?: 'again' | EventRule<Data, EventOf<Pattern>, Thing> };
  /** The second word of each key is an account, or "all": what happens in others changes nothing. */
  isOfAccount?: boolean;
  groups?: readonly RefreshGroup[];
  /** The server needs long for it: so long after a write it is read once, for the write and the events that soon tell of it. */
  gatherMs?: number;
}

const families = new Map<unknown, FamilyRules>();

export function addFamily<Data, Thing>(family: string, rules: FamilyRules<Data, Thing>): void {
  families.set(family, rules as unknown as FamilyRules);
}

/** What was read under the key, as it is after the event. Nothing when the server has to be asked. */
export function afterEvent([family, thing]: QueryKey, known: unknown, event: RealtimeEvent): unknown {
  const { events = {}, isOfAccount } = families.get(family) ?? {};
  const noun = `${event.eventType.split('.', 1)}.*` as EventPattern;
  const rule = events[event.eventType] ?? events[noun] ?? events['*'];
  if (!rule || (isOfAccount && thing !== 'all' && thing !== event.accountId)) return known;
  return rule === 'again' ? undefined : rule(known as never, event as never, thing as never);
}

export function gatherMsOf([family]: QueryKey): number | undefined {
  return families.get(family)?.gatherMs;
}

export function followsEvents([family]: QueryKey): boolean {
  return families.get(family)?.events !== undefined;
}

export function familiesIn(group: RefreshGroup): QueryKey[] {
  const fitting = [...families].filter(([, { groups }]) => groups?.includes(group));
  return fitting.map(([family]) => [family] as never);
}
