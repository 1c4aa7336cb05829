import { useMemo } from 'react';
import { useKnowledge } from '../../api/queries.ts';

/** What the owner's trade terms mean, each in a few words; those that still wait to be sorted say nothing. */
export function useGlossaryShorts(): ReadonlyMap<string, string> {
  const { data: entries } = useKnowledge();
  return useMemo(
    () =>
      new Map(
        entries?.flatMap(({ active, review, data }) =>
          active && review.status !== 'pending' && data.kind === 'term' ? [[data.term, data.short]] : [],
        ),
      ),
    [entries],
  );
}
