import type { DocumentPayload } from '../../../shared/documents/document-payload.ts';
import type { TradeDocument } from '../../../shared/documents/document-types.ts';
import type { OutdatedFacts } from '../../../shared/documents/outdated-facts.ts';
import { formatUnitPrice } from '../../../shared/documents/price-format.ts';
import { compareDocuments } from '../../../shared/documents/version-comparison.ts';
import { cutText } from '../../../shared/text.ts';
import { Button } from '../../ui/button.tsx';
import { Input } from '../../ui/field.tsx';
import { PrivateMark } from '../../ui/private-mark.tsx';
import styles from './document-editor.module.css';

/** Enough to tell two addresses or two accounts apart. */
const MOST_SHOWN = 60;

export interface WaysToMend {
  onView: (version: TradeDocument) => void;
  onRequote: () => void;
  /** Makes a new version that says what the defaults say. */
  onTake: (present: Partial<DocumentPayload>) => void;
  /** The buyer's name, once the user has changed it. */
  typedBuyer: string | undefined;
  onTypeBuyer: (name: string) => void;
}

export const isOutdated = ({ prices, present, ...facts }: OutdatedFacts): boolean =>
  Object.values(facts).some((fact) => fact !== null) || prices.length > 0 || Object.keys(present).length > 0;

interface OutdatedNotesProps extends WaysToMend {
  document: TradeDocument;
  outdated: OutdatedFacts;
  busy: boolean;
  /** A typed name is not in the document yet. */
  isBuyerOpen: boolean;
  onReaddress: () => void;
}

/**
 * What is no longer true in a document, each with the way to mend it. The user may know better. An earlier version is not
 * mended: what came of it would pass for the latest.
 */
export function OutdatedNotes(props: OutdatedNotesProps) {
  const { document, outdated, busy, isBuyerOpen, onReaddress, ...ways } = props;
  const { onView, onRequote, onTake, typedBuyer, onTypeBuyer } = ways;
  const { payload } = document;
  const { newer, missed, phone, buyer, supplierPlace, supplierTraces, prices, present } = outdated;
  const other = newer ?? missed?.version;
  const otherName = other?.type === document.type ? `V${other.revision}` : other?.number;
  const changes = compareDocuments(document, { ...document, payload: { ...payload, ...present } });
  return (
    <section className={styles.private} role="status" aria-label="发送前请核对">
      <div className="spread">
        <h4 className="strong">发送前请核对</h4>
        <PrivateMark>仅自己可见</PrivateMark>
      </div>
      {other && (
        <div className="row wrap">
          <p className="grow">
            {missed
              ? `此单不含 ${otherName} 的改动：${cutText(missed.changes.join('、'), MOST_SHOWN)}`
              : `已有新版本 ${otherName}`}
          </p>
          <Button size="small" disabled={busy} onClick={() => onView(other)}>
            查看 {otherName}
          </Button>
        </div>
      )}
      {phone && (
        <div className="row wrap">
          <p className="grow">此单不会发到客户现在的号码 {phone}</p>
          {!newer && (
            <Button size="small" disabled={busy || isBuyerOpen} onClick={onReaddress}>
              改发到现在的号码
            </Button>
          )}
        </div>
      )}
      {buyer && (
        <BuyerNote
          named={payload.buyer.name}
          name={typedBuyer ?? buyer.name}
          busy={busy}
          onType={onTypeBuyer}
          // What was typed before the newer version came can still be written.
          onTake={
            newer && typedBuyer === undefined ? undefined : (name) => onTake({ buyer: { ...buyer, name } })
          }
        />
      )}
      {supplierPlace && (
        <p>交货地点写的是产品发货地：{cutText(supplierPlace, MOST_SHOWN)}。若是供应商的地址，请返回改填</p>
      )}
      {supplierTraces && (
        <p>规格里有联系方式、公司名或价格：{cutText(supplierTraces, MOST_SHOWN)}。若是供应商的，请返回改填</p>
      )}
      {prices.length > 0 && (
        <div className="row wrap">
          <div className="grow">
            {prices.map(({ model, unitPrice, breakEven }, index) => (
              <p key={index}>
                {model} 单价 {formatUnitPrice(unitPrice)}，低于当前保本价 {formatUnitPrice(breakEven)}{' '}
                {payload.currency}
              </p>
            ))}
          </div>
          <Button size="small" disabled={busy || isBuyerOpen} onClick={onRequote}>
            重新报价
          </Button>
        </div>
      )}
      {changes.length > 0 && (
        <div className="row wrap">
          <div className="grow">
            <p>与单据默认不同（此单 → 默认）</p>
            {changes.map(({ label, before, after }) => (
              <p key={label}>
                {label}：{cutText(before, MOST_SHOWN)} → {cutText(after, MOST_SHOWN) || '—'}
              </p>
            ))}
          </div>
          {!newer && (
            <Button size="small" disabled={busy || isBuyerOpen} onClick={() => onTake(present)}>
              改为单据默认
            </Button>
          )}
        </div>
      )}
    </section>
  );
}

interface BuyerNoteProps {
  /** As the document has it. */
  named: string;
  /** As it would be. */
  name: string;
  busy: boolean;
  onType: (name: string) => void;
  onTake: ((name: string) => void) | undefined;
}

/** The name is typed where it is missed; later documents know it. */
function BuyerNote({ named, name, busy, onType, onTake }: BuyerNoteProps) {
  const isSame = name.trim() === named.trim();
  return (
    <div className="row wrap">
      <p className="grow">{named.trim() ? `买方写的是仅你可见的称呼：${named}` : '未填买方名称'}</p>
      {onTake && (
        <>
          <div>
            <Input
              aria-label="买方名称"
              placeholder="客户的公司或姓名"
              maxLength={200}
              value={name}
              onChange={({ target }) => onType(target.value)}
            />
          </div>
          <Button size="small" disabled={busy || isSame} onClick={() => onTake(name)}>
            {name.trim() || !named.trim() ? '写为买方' : '去掉这个称呼'}
          </Button>
        </>
      )}
    </div>
  );
}
