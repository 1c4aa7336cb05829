import { type DataTag, type QueryKey, type SkipToken, skipToken } from '@tanstack/react-query';
import type { RealtimeEventType } from '../../shared/realtime-event.ts';

/** Writes that change several families at once. `refresh.ts` has a function for each. */
export type RefreshGroup = 'customerWork' | 'products' | 'models';

type NounOf<Type> = Type extends `${infer Noun}.${string}` ? Noun : never;
/** One type of event, all of a noun, or all there are. Only the closest one that fits an event counts. */
type EventPattern = RealtimeEventType | `${NounOf<RealtimeEventType>}.*` | '*';

/** What makes a family old. */
interface FamilyRules {
  /** Events after which the server is asked again, as it is after a lost connection: any may have been missed. */
  events?: { readonly [Pattern in EventPattern]?: 'again' };
  groups?: readonly RefreshGroup[];
}

/** What `useQuery` takes. */
interface Reading<Key extends readonly unknown[], Data, Read = () => Promise<Data>> {
  queryKey: DataTag<Key, Data>;
  queryFn: Read;
}

const families = new Map<string, FamilyRules>();

/** What the page reads once for all of its screens. */
export function query<const Family extends string, Data>(
  family: Family,
  read: () => Promise<Data>,
  rules: FamilyRules = {},
): Reading<readonly [Family], Data> {
  families.set(family, rules);
  return { queryKey: [family] as never, queryFn: () => read() };
}

/** What the page reads of one thing, such as the messages of a conversation. Of none it reads nothing. */
export function queryOf<const Family extends string, Thing, Data>(
  family: Family,
  read: (thing: Thing) => Promise<Data>,
  rules: FamilyRules = {},
) {
  families.set(family, rules);
  return (thing?: Thing): Reading<readonly [Family, unknown], Data, (() => Promise<Data>) | SkipToken> => ({
    queryKey: [family, thing ?? 'none'] as never,
    queryFn: thing === undefined ? skipToken : () => read(thing),
  });
}

/** What a screen reads in its own way, under keys that begin with this one. */
export function ownQuery<const Family extends string>(family: Family): { queryKey: readonly [Family] } {
  families.set(family, {});
  return { queryKey: [family] };
}

export function familiesAfter(eventType: RealtimeEventType): QueryKey[] {
  const noun = `${eventType.split('.', 1)}.*` as EventPattern;
  return familiesWith(({ events = {} }) => events[eventType] ?? events[noun] ?? events['*']);
}

export function familiesIn(group: RefreshGroup): QueryKey[] {
  return familiesWith(({ groups }) => groups?.includes(group));
}

/** All that events change. */
export function liveFamilies(): QueryKey[] {
  return familiesWith(({ events }) => events);
}

function familiesWith(fits: (rules: FamilyRules) => unknown): QueryKey[] {
  return [...families].filter(([, rules]) => fits(rules)).map(([family]) => [family] as never);
}
