/*
 * Switches the quotes page between documents and the product library. The chosen view lives in the
 * shell's route: a change goes out through openQuotes and comes back as route.quoteTab, so no
 * second copy is kept here. Each view loads its code on demand behind its own Suspense fallback.
 */
import { Package, ReceiptText } from 'lucide-react';
import { Suspense, useEffect, useState } from 'react';
import { queryClient } from '../api/query-client.ts';
import { queries } from '../api/query-table.ts';
import { readStored, writeStored } from '../browser-storage.ts';
import { useShell } from '../shell/shell-context.ts';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { PageActions, PageViews } from '../ui/page-views.tsx';

/**
 * The prefetch is not awaited, so data and code load side by side. It helps only while the page's
 * first query uses the same key, here an empty filter.
 */
const DocumentsPage = onDemand(async () => {
  // What it shows first comes while its code does.
  queryClient.prefetchQuery(queries.documents({}));
  return (await import('./documents/documents-page.tsx')).DocumentsPage;
});
const ProductsPage = onDemand(async () => (await import('./products/products-page.tsx')).ProductsPage);

/** What is offered to customers, and what it is made of. */
export function QuotesPage() {
  const { route, openQuotes } = useShell();
  return (
    <PageViews
      label="报价视图"
      value={route.quoteTab}
      onChange={openQuotes}
      views={[
        {
          value: 'documents',
          label: (
            <span className="row">
              <ReceiptText />
              单据
            </span>
          ),
          content: (
            <Suspense fallback={<StatusLine busy>正在读取单据…</StatusLine>}>
              <DocumentsPage />
            </Suspense>
          ),
        },
        {
          value: 'products',
          label: (
            <span className="row">
              <Package />
              产品库
            </span>
          ),
          content: (
            <Suspense fallback={<StatusLine busy>正在读取产品库…</StatusLine>}>
              <LibraryHint />
              <ProductsPage />
            </Suspense>
          ),
        },
      ]}
    />
  );
}

const hintKey = 'vorn.product-library-hint';

/** Said once: later the user knows. */
function LibraryHint() {
  // Read once, on mount, and held in state: the effect below stores 'seen' straight away, and a
  // fresh read on a later render would take the hint away.
  const [isNew] = useState(() => readStored(hintKey) !== 'seen');
  // Effects run only after commit, so if ProductsPage suspends on first load, the hint is not
  // marked as seen before it appears.
  useEffect(() => {
    writeStored(hintKey, 'seen');
  }, []);
  return (
    isNew && (
      <PageActions>
        <span className="note">产品库是素材，报价时可直接调用</span>
      </PageActions>
    )
  );
}
