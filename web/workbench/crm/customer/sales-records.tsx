import { useInfiniteQuery } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { useState } from 'react';
import type { CustomerSalesRecord } from '../../../../shared/crm/sales-records.ts';
import { csvDocument } from '../../../../shared/csv.ts';
import { type CustomerScope, queries } from '../../../api/query-table.ts';
import { downloadCsv } from '../../../format/download.ts';
import { Button } from '../../../ui/button.tsx';
import { Card } from '../../../ui/card.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import { LoadError } from '../../../ui/placeholders.tsx';
import type { CustomerContext } from './customer-context.ts';
import { SalesRecordForm } from './sales-record-form.tsx';
import { SalesRecordRow } from './sales-record-row.tsx';

/** A quotation that a record can be about. */
export interface QuoteChoice extends CustomerContext {
  id: string;
}

interface SalesRecordsProps extends CustomerScope {
  contexts: readonly CustomerContext[];
  quotes: readonly QuoteChoice[];
}

/** What the customer said to quotations and how deals ended, as people noted it. */
export function SalesRecords({ scopeKey, customerId, contexts, quotes }: SalesRecordsProps) {
  const sales = useInfiniteQuery({ ...queries.customerSales({ scopeKey, customerId }), retry: false });
  const [edited, setEdited] = useState<CustomerSalesRecord | 'new'>();
  const [isSaved, setIsSaved] = useState(false);
  const records = sales.data?.pages.flatMap(({ items }) => items);

  function edit(record: CustomerSalesRecord | 'new') {
    setIsSaved(false);
    setEdited(record);
  }

  return (
    <section className="stack" aria-label="销售记录">
      <div className="spread">
        <h3 className="heading">销售记录</h3>
        <Button size="small" disabled={contexts.length === 0} onClick={() => edit('new')}>
          <Plus />
          新增记录
        </Button>
      </div>
      <p className="note">报价反馈与人工结果分别记录。成交记录由人工确认，收款情况请另行核实。</p>
      {contexts.length === 0 && <p className="soft">请先选择该客户的账号会话，再添加记录。</p>}
      {isSaved && <StatusLine tone="good">销售记录已保存</StatusLine>}
      {sales.isPending && <StatusLine busy>正在读取销售记录…</StatusLine>}
      {sales.error && (
        <LoadError
          message={sales.error.message}
          retryLabel="重新加载"
          busy={sales.isFetching}
          onRetry={sales.refetch}
        />
      )}
      {records?.length === 0 && <p className="soft">尚未记录反馈或成交结果。</p>}
      {records && records.length > 0 && (
        <Card>
          {records.map((record) => (
            <SalesRecordRow
              key={record.id}
              record={record}
              context={contexts.find(({ conversationId }) => conversationId === record.conversationId)}
              quote={quotes.find(({ id }) => id === record.quoteId)}
              onEdit={() => edit(record)}
            />
          ))}
        </Card>
      )}
      {sales.hasNextPage && (
        <Button size="small" busy={sales.isFetchingNextPage} onClick={() => sales.fetchNextPage()}>
          {sales.isFetchingNextPage ? '正在读取…' : '加载更多记录'}
        </Button>
      )}
      <PaymentLedger />
      {edited && (
        <SalesRecordForm
          customerId={customerId}
          contexts={contexts}
          quotes={quotes}
          record={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(undefined)}
          onSaved={() => {
            setEdited(undefined);
            setIsSaved(true);
          }}
        />
      )}
    </section>
  );
}

const ledgerColumns = ['关联销售记录ID', '到账日期', '实收币种', '实收金额', '凭证或外部记录链接', '说明'];

/** Payments are not kept here: a deal that was noted twice would count twice. */
function PaymentLedger() {
  return (
    <Fold title="收款核对 · 外部台账">
      <p className="soft">
        本页只记录人工成交，不能登记定金或尾款。请在外部台账逐笔登记到账日期、实收币种、金额、凭证和关联销售记录
        ID；不同币种分别核对，勿重复新增成交当作收款。可将台账的 HTTP(S)
        链接写入对应记录的说明，保存后从记录打开。
      </p>
      <div>
        <Button
          size="small"
          onClick={() => downloadCsv(csvDocument([ledgerColumns]), '外部收款台账模板.csv')}
        >
          下载外部收款台账模板
        </Button>
      </div>
    </Fold>
  );
}
