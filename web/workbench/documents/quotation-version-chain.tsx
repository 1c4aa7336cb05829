import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { hasPrices, type TradeDocument } from '../../../shared/documents/document-types.ts';
import { formatAmount, formatUnitPrice } from '../../../shared/documents/price-format.ts';
import { documentValidity, isExpiredQuotation } from '../../../shared/documents/validity.ts';
import { queries } from '../../api/query-table.ts';
import { formatLocalDateTime } from '../../format/dates.ts';
import { Button } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { DocumentStatusBadge } from './document-status.tsx';
import { VersionComparison } from './version-comparison.tsx';

interface QuotationVersionChainProps {
  /** The one that is being looked at. */
  document: TradeDocument;
  onView: (document: TradeDocument) => void;
  /** One that has expired is renewed. */
  onRequote: (document: TradeDocument, isRenewal: boolean) => void;
}

/** All revisions of a document: what changed between two of them, and the way back to any. */
export function QuotationVersionChain({ document, onView, onRequote }: QuotationVersionChainProps) {
  const { data, error, isPending } = useQuery(queries.documentVersions(document.id));
  const [selectedIds, setSelectedIds] = useState<readonly string[]>([]);
  const [isComparing, setIsComparing] = useState(false);
  const place = useRef<HTMLElement>(null);
  // Again once the versions are there, which take more room.
  useEffect(() => {
    place.current?.scrollIntoView({ block: 'nearest' });
  }, [isPending]);

  const versions = data?.toSorted((a, b) => a.revision - b.revision) ?? [];
  const [older, newer] = versions.filter(({ id }) => selectedIds.includes(id));

  function select(ids: readonly string[], compare = false) {
    setSelectedIds(ids);
    setIsComparing(compare);
  }

  return (
    <section ref={place} className="stack" aria-label="报价版本链">
      <div>
        <h3 className="heading">报价版本链</h3>
        <p className="note">
          勾选两个版本查看改动，也可以与当前 V{document.revision} 对比。重新报价会打开报价工作台，保留原单据。
        </p>
      </div>
      {isPending && <StatusLine busy>正在读取历史版本…</StatusLine>}
      {error && <AlertLine>{error.message}</AlertLine>}
      {data && (
        <Table wide aria-label="历史版本">
          <thead>
            <tr>
              {[
                '对比',
                '版本',
                '时间 / 操作人',
                '单价 / 术语',
                '总价',
                '付款方式',
                '交期',
                '状态',
                '操作',
              ].map((head) => (
                <th key={head}>{head}</th>
              ))}
            </tr>
          </thead>
          <tbody>
            {versions.map((version) => {
              const { id, revision } = version;
              const isSelected = selectedIds.includes(id);
              return (
                <VersionRow
                  key={id}
                  version={version}
                  isViewed={id === document.id}
                  choice={
                    <Check
                      aria-label={`选择 V${revision}`}
                      checked={isSelected}
                      disabled={!isSelected && selectedIds.length >= 2}
                      onChange={() =>
                        select(
                          isSelected
                            ? selectedIds.filter((selected) => selected !== id)
                            : [...selectedIds, id],
                        )
                      }
                    />
                  }
                  onView={() => onView(version)}
                  onCompare={() => select([id, document.id], true)}
                  onRequote={(isRenewal) => onRequote(version, isRenewal)}
                />
              );
            })}
          </tbody>
        </Table>
      )}
      <div>
        <Button size="small" disabled={!newer} onClick={() => setIsComparing(true)}>
          对比{older && newer && ` V${older.revision} / V${newer.revision}`}
        </Button>
      </div>
      {isComparing && older && newer && (
        <VersionComparison key={`${older.id} ${newer.id}`} older={older} newer={newer} />
      )}
    </section>
  );
}

interface VersionRowProps {
  version: TradeDocument;
  isViewed: boolean;
  choice: ReactNode;
  onView: () => void;
  onCompare: () => void;
  onRequote: (isRenewal: boolean) => void;
}

function VersionRow({ version, isViewed, choice, onView, onCompare, onRequote }: VersionRowProps) {
  const { type, number, revision, status, createdAt, createdBy, payload } = version;
  const { currency, lines, total, payment, leadTime, shipment } = payload;
  const isExpired = isExpiredQuotation(version) && status !== 'void';
  return (
    <tr aria-selected={isViewed}>
      <td>{choice}</td>
      <td className="no-wrap">
        <p className="strong">V{revision}</p>
        {isViewed && <p className="note">当前查看</p>}
        <p className="note">{number}</p>
      </td>
      <td className="no-wrap">
        <p>{formatLocalDateTime(createdAt)}</p>
        <p className="note">{authorOf(createdBy)}</p>
      </td>
      <td className="no-wrap">
        {lines.map(({ model, incoterm, unitPrice }, index) => (
          <div key={index}>
            <p>
              {currency} {formatUnitPrice(unitPrice)}
            </p>
            <p className="note">
              {model} · {incoterm}
            </p>
          </div>
        ))}
      </td>
      <td className="no-wrap">
        {currency} {formatAmount(total, currency)}
      </td>
      <td>{payment || '—'}</td>
      <td>{leadTime || shipment || '—'}</td>
      <td className="no-wrap">
        {isExpired ? (
          <span className="text-bad">已过期 {-documentValidity(version).days} 天</span>
        ) : (
          <DocumentStatusBadge document={version} form="plain" />
        )}
      </td>
      <td>
        <div className="row">
          {!isViewed && (
            <Button size="small" kind="plain" onClick={onView}>
              查看
            </Button>
          )}
          <Button size="small" kind="plain" disabled={isViewed} onClick={onCompare}>
            与当前对比
          </Button>
          <Button
            size="small"
            kind={isExpired ? undefined : 'plain'}
            disabled={status === 'void' || status === 'sending' || !hasPrices(type)}
            onClick={() => onRequote(isExpired)}
          >
            {isExpired ? '续报（以此版本）' : '以此版本重新报价'}
          </Button>
        </div>
      </td>
    </tr>
  );
}

function authorOf(createdBy: string): string {
  if (createdBy === 'u_admin') return '本机用户';
  return createdBy || '历史记录未记录';
}
