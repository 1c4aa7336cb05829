import { useEffect, useState } from 'react';
import type { TimeRange } from '../../../../shared/crm/analytics.ts';
import { type CustomerView, customerViews } from '../../../../shared/crm/crm-customer.ts';
import { useAccounts } from '../../../api/queries.ts';
import { readStored, writeStored } from '../../../browser-storage.ts';

const SEARCH_DELAY_MS = 250;
const compactKey = 'vorn.crm.customer-compact';

export const isView = (name: string | undefined): name is CustomerView =>
  name !== undefined && Object.hasOwn(customerViews, name);

/** What the list of customers is picked and ordered by. The view and the density outlive the program. */
export function useCustomerFilters(range: TimeRange | null | undefined, accountId: string | undefined) {
  const { data: accounts } = useAccounts();
  const viewKey = `vorn.crm.customer-view:${accounts?.[0]?.ownerUserId ?? 'local'}`;
  const [search, setSearch] = useState('');
  const [needle, setNeedle] = useState('');
  const [stage, setStage] = useState('');
  const [view, setView] = useState<CustomerView>('all');
  const [sort, setSort] = useState<'recent' | 'due'>('recent');
  const [isCompact, setIsCompact] = useState(() => readStored(compactKey) !== 'false');

  useEffect(() => {
    const timer = setTimeout(() => setNeedle(search.trim()), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [search]);

  // Each owner of this computer has a view of their own.
  const [readKey, setReadKey] = useState<string>();
  if (accounts && viewKey !== readKey) {
    setReadKey(viewKey);
    const stored = readStored(viewKey);
    if (isView(stored)) setView(stored);
  }

  // Another choice begins on its first page.
  const picked = JSON.stringify([needle, stage, view, sort, accountId, range]);
  const [place, setPlace] = useState({ picked, page: 1 });
  if (place.picked !== picked) setPlace({ picked, page: 1 });
  const page = place.picked === picked ? place.page : 1;

  return {
    search,
    setSearch,
    stage,
    setStage,
    view,
    chooseView(next: CustomerView) {
      setView(next);
      setPlace({ picked, page: 1 });
      writeStored(viewKey, next);
    },
    sort,
    setSort,
    isCompact,
    toggleCompact() {
      setIsCompact(!isCompact);
      writeStored(compactKey, String(!isCompact));
    },
    page,
    setPage: (next: number) => setPlace({ picked, page: next }),
    /** For the server; nothing while the period is none. */
    query:
      range === null
        ? undefined
        : { q: needle, view, sort, page, pageSize: 30, accountId, stage: stage || undefined, ...range },
  };
}
