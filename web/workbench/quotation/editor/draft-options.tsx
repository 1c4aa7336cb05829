import { useQuery } from '@tanstack/react-query';
import { queries } from '../../../api/query-table.ts';
import { Button } from '../../../ui/button.tsx';
import { Check } from '../../../ui/check.tsx';
import { Field, Input } from '../../../ui/field.tsx';
import { Fold } from '../../../ui/fold.tsx';
import { AlertLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import type { ChangeWork, Work } from './working-state.ts';

interface EarlierDraftsProps {
  conversationId: string | null;
  /** The draft that is open already. */
  openId: string | undefined;
  onOpen: (draftId: string) => void;
}

/** What was begun for the same customer before. */
export function EarlierDrafts({ conversationId, openId, onOpen }: EarlierDraftsProps) {
  const { data: drafts = [] } = useQuery(queries.quotationDrafts(conversationId ?? undefined));
  const earlier = drafts.filter(({ id }) => id !== openId).slice(0, 3);
  if (earlier.length === 0) return null;
  return (
    <div className="stack" data-gap="tight">
      <p className="note">继续本客户的内部核算</p>
      {earlier.map(({ id, title }) => (
        <Button key={id} size="small" title={title} onClick={() => onOpen(id)}>
          <span className="clip">{title}</span> · 继续填写
        </Button>
      ))}
    </div>
  );
}

interface DraftOptionsProps {
  work: Work;
  change: ChangeWork;
  /** Drafts of this customer alone. */
  conversationId: string | undefined;
  /** Without an id: begins anew. */
  onOpen: (draftId?: string) => void;
}

export function DraftOptions({ work, change, conversationId = 'all', onOpen }: DraftOptionsProps) {
  const { data: drafts = [], error } = useQuery(queries.quotationDrafts(conversationId));
  return (
    <Fold title="内部核算草稿与展示选项">
      <div className="stack" data-gap="tight">
        <Check
          checked={work.showQuantityPrices}
          onChange={({ target }) => change((last) => ({ ...last, showQuantityPrices: target.checked }))}
        >
          显示阶梯价
        </Check>
        <p className="note">采用产品已保存、同币种及同交付条件的销售阶梯；最多 4 档。</p>
      </div>
      <Field label="草稿名称">
        <Input
          maxLength={160}
          placeholder="例如：保温杯 500 件 · 第一次报价"
          value={work.title}
          onChange={({ target }) => change((last) => ({ ...last, title: target.value }))}
        />
      </Field>
      {error && <AlertLine>{error.message}</AlertLine>}
      {drafts.length > 0 && (
        <Field label="打开已保存的报价">
          <Select value="" onChange={({ target }) => onOpen(target.value)}>
            <option value="">选择草稿继续修改</option>
            {drafts.map(({ id, title }) => (
              <option key={id} value={id}>
                {title}
              </option>
            ))}
          </Select>
        </Field>
      )}
      <div>
        <Button size="small" onClick={() => onOpen()}>
          清空并重新填写
        </Button>
      </div>
    </Fold>
  );
}
