import { Package } from 'lucide-react';
import { Suspense } from 'react';
import { useShell } from '../shell/shell-context.ts';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { PageViews } from '../ui/page-views.tsx';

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
          value: 'products',
          label: (
            <span className="row">
              <Package />
              产品库
            </span>
          ),
          content: (
            <Suspense fallback={<StatusLine busy>正在读取产品库…</StatusLine>}>
              <ProductsPage />
            </Suspense>
          ),
        },
      ]}
    />
  );
}
