import { useQuery } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { isRefusedAs } from '../../api/request.ts';

/** The document that an editor belongs to, as it is by now: a save or a copy puts another one in its place. */
export function useStoredDocument(source: TradeDocument) {
  const [storedId, setStoredId] = useState(source.id);
  // Read again after every write, here or elsewhere: what became of a send shows by itself.
  const {
    data = source,
    error,
    errorUpdatedAt,
  } = useQuery({
    ...queries.document(storedId),
    initialData: source,
    // The list that it was chosen from may be older than what became of it.
    refetchOnMount: 'always',
  });
  const isGone = isRefusedAs(error, 'DOCUMENT_DELETED');
  const stored = useMemo(
    () => (isGone && !data.deletedAt ? { ...data, deletedAt: new Date(errorUpdatedAt).toISOString() } : data),
    [data, isGone, errorUpdatedAt],
  );
  return {
    stored,
    storedId,
    takeOver(next: TradeDocument) {
      queryClient.setQueryData(queryKeys.document(next.id), next);
      setStoredId(next.id);
    },
  };
}
