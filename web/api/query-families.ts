import { type DataTag, type SkipToken, skipToken } from '@tanstack/react-query';
import { addFamily, type EventPattern, type FamilyRules } from './family-rules.ts';
import { withLaterEvents } from './live-events.ts';

/** What `useQuery` takes. */
interface Reading<Key extends readonly unknown[], Data, Read = () => Promise<Data>> {
  queryKey: DataTag<Key, Data>;
  queryFn: Read;
}

/** What the page reads once for all of its screens. */
export function query<const Family extends string, Data>(
  family: Family,
  read: () => Promise<Data>,
  rules: FamilyRules<NoInfer<Data>> = {},
): Reading<readonly [Family], Data> {
  addFamily(family, rules);
  const queryKey = [family] as never;
  return { queryKey, queryFn: () => withLaterEvents(queryKey, read()) };
}

/** What the page reads of one thing, such as the messages of a conversation. Of none it reads nothing. */
export function queryOf<const Family extends string, Thing, Data>(
  family: Family,
  read: (thing: Thing) => Promise<Data>,
  rules: FamilyRules<NoInfer<Data>, NoInfer<Thing>> = {},
) {
  addFamily(family, rules);
  return (thing?: Thing): Reading<readonly [Family, unknown], Data, (() => Promise<Data>) | SkipToken> => {
    const queryKey = [family, thing ?? 'none'] as never;
    const queryFn = thing === undefined ? skipToken : () => withLaterEvents(queryKey, read(thing));
    return { queryKey, queryFn };
  };
}

/** What the page reads of one thing page by page, for `useInfiniteQuery`. An event can only have all of it read again. */
export function pagesOf<const Family extends string, Thing, Page extends { nextCursor?: string | null }>(
  family: Family,
  read: (thing: Thing, cursor?: string) => Promise<Page>,
  rules: Pick<FamilyRules, 'groups' | 'gatherMs'> & {
    events?: { readonly [Pattern in EventPattern]?: 'again' };
  } = {},
) {
  addFamily(family, rules);
  return (thing: Thing) => {
    const queryKey = [family, thing] as never;
    return {
      queryKey: queryKey as readonly [Family, unknown],
      queryFn: ({ pageParam }: { pageParam: string | undefined }) =>
        withLaterEvents(queryKey, read(thing, pageParam)),
      initialPageParam: undefined as string | undefined,
      getNextPageParam: ({ nextCursor }: Page) => nextCursor ?? undefined,
    };
  };
}

/** What a screen reads in its own way, under keys that begin with this one. */
export function ownQuery<const Family extends string>(
  family: Family,
  rules: FamilyRules = {},
): { queryKey: readonly [Family] } {
  addFamily(family, rules);
  return { queryKey: [family] };
}
