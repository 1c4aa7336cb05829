import { Plus } from 'lucide-react';
import { useShell } from '../../shell/shell-context.ts';
import { Button } from '../../ui/button.tsx';
import { Page, PageHead } from '../../ui/page.tsx';
import { QuotationDraftList } from '../quotation/editor/quotation-draft-list.tsx';

/** What customers are sent, and what is still being worked out for them. */
export function DocumentsPage() {
  const { openQuotation } = useShell();
  return (
    <Page label="单据">
      <PageHead
        title="单据"
        actions={
          <Button kind="primary" onClick={() => openQuotation()}>
            <Plus />
            新建报价
          </Button>
        }
      />
      <QuotationDraftList onEdit={(initialDraftId) => openQuotation({ initialDraftId })} />
    </Page>
  );
}
