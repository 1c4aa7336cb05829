import { useQuery } from '@tanstack/react-query';
import { Plus, ReceiptText } from 'lucide-react';
import { documentTypeNames, type TradeDocument } from '../../../shared/documents/document-types.ts';
import { formatAmount } from '../../../shared/documents/price-format.ts';
import { apiClient } from '../../api/api-client.ts';
import { queries } from '../../api/query-table.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Button, Link } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { Page, PageHead } from '../../ui/page.tsx';
import { EmptyState, LoadError, SkeletonList } from '../../ui/placeholders.tsx';
import { QuotationDraftList } from '../quotation/editor/quotation-draft-list.tsx';

/** What customers are offered, and what is still being worked out for them. */
export function DocumentsPage() {
  const { openQuotation } = useShell();
  const { data: documents, error, isFetching, refetch } = useQuery(queries.documents({}));
  const startButton = (
    <Button kind="primary" onClick={() => openQuotation()}>
      <Plus />
      新建报价
    </Button>
  );
  return (
    <Page label="单据">
      <PageHead title="单据" actions={documents?.length === 0 ? undefined : startButton} />
      <QuotationDraftList onEdit={(initialDraftId) => openQuotation({ initialDraftId })} />
      {error && <LoadError message={error.message} busy={isFetching} onRetry={refetch} />}
      {!documents && !error && <SkeletonList />}
      {documents?.length === 0 && (
        <EmptyState
          icon={<ReceiptText />}
          title="还没有单据"
          description="选客户和产品，核价后即可生成第一份报价单。"
          action={startButton}
        />
      )}
      {documents && documents.length > 0 && <DocumentTable documents={documents} />}
    </Page>
  );
}

function DocumentTable({ documents }: { documents: readonly TradeDocument[] }) {
  return (
    <Table aria-label="单据">
      <thead>
        <tr>
          <th>编号</th>
          <th>类型</th>
          <th>客户</th>
          <th>日期</th>
          <th>金额</th>
          <th>文件</th>
        </tr>
      </thead>
      <tbody>
        {documents.map(({ id, number, revision, type, payload }) => (
          <tr key={id}>
            <td>
              {number} · V{revision}
            </td>
            <td>{documentTypeNames[type]}</td>
            <td>
              <LatinText text={payload.buyer.name} />
            </td>
            <td>{payload.issueDate}</td>
            <td>
              {payload.currency} {formatAmount(payload.total, payload.currency)}
            </td>
            <td>
              <Link href={apiClient.documentPdfUrl(id)} download aria-label={`下载 ${number} 的 PDF`}>
                PDF
              </Link>
            </td>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}
