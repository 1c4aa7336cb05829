import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { Currency } from '../../../shared/currencies.ts';
import { parseLanePaste } from '../../../shared/pricing/lane-paste.ts';
import type { LaneRate, LaneRateInput } from '../../../shared/pricing/lane-rates.ts';
import { apiClient } from '../../api/api-client.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { NewRecord } from '../../editing/new-record.ts';
import { Button } from '../../ui/button.tsx';
import { CurrencySelect } from '../../ui/currency-select.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';
import { laneUnitLabel } from './lane-rate-row-editor.tsx';

interface Validity {
  validFrom: string;
  validUntil: string;
}

/** Days that nobody chose are those of today. */
interface Pasted extends Partial<Validity> {
  text: string;
  currency: Currency;
}

/** Takes over a forwarder's list; the user sees each line before anything is kept. */
export function LanePasteImport(usual: Validity) {
  const [pasted, setPasted] = useState<Pasted>({ text: '', currency: 'USD' });
  const [isShown, setIsShown] = useState(false);
  const { text, ...terms } = { ...usual, ...pasted };
  const { preview, fault } = isShown ? previewOf(text, terms) : nothing;
  const lanes = preview.flatMap(({ value }) => value ?? []);
  const isBlank = text.trim() === '';

  const [creation] = useState(() => new NewRecord<{ rows: LaneRateInput[] }>());
  const importing = useMutation({
    mutationFn: ({ rows }: { rows: LaneRateInput[]; from: Pasted }) =>
      creation.save<LaneRate[]>(
        { rows },
        {
          create: apiClient.importLaneRates,
          async correct(made, _, { rows: earlier }) {
            const replaced = isCorrected(earlier, rows) ? made : [];
            // One that was changed since stays.
            for (const lane of replaced.filter((one) => earlier.some((row) => isAsTyped(one, row)))) {
              await apiClient.deleteLaneRate(lane.id);
            }
            return undefined;
          },
        },
      ),
    onSuccess(_, { from }) {
      // What was pasted meanwhile is another list.
      if (pasted === from) startAnew();
    },
    onSettled: refreshPricing,
  });
  const busy = importing.isPending;
  useUnsavedChangesGuard(!isBlank, busy, '业务资料', startAnew);

  /** The days that were chosen belong to the list that was pasted. */
  function startAnew() {
    setPasted({ text: '', currency: pasted.currency });
    setIsShown(false);
  }

  function edit(changes: Partial<Pasted>) {
    setPasted({ ...pasted, ...changes });
    setIsShown(false);
  }

  const refusal = fault || importing.error?.message;
  return (
    <Fold title="粘贴货代运价表">
      <p className="note">
        三列：航线 / 柜型 / 价格。支持 Excel 制表符、CSV 或 | 分隔，例如「Shenzhen → Hamburg　40HQ　USD
        3000」。有效期由你确认后再保存。
      </p>
      <Field label="货代运价表">
        <TextArea rows={4} value={text} onChange={({ target }) => edit({ text: target.value })} />
      </Field>
      <Fields>
        <Field label="默认币种">
          <CurrencySelect value={terms.currency} onChange={(currency) => edit({ currency })} />
        </Field>
        <Field label="生效日期">
          <Input
            type="date"
            value={terms.validFrom}
            onChange={({ target }) => edit({ validFrom: target.value })}
          />
        </Field>
        <Field label="截止日期">
          <Input
            type="date"
            value={terms.validUntil}
            onChange={({ target }) => edit({ validUntil: target.value })}
          />
        </Field>
      </Fields>
      {preview.length > 0 && (
        <ul className="stack" data-gap="tight">
          {preview.map(({ line, value, error }) => (
            <li key={line} className={error ? 'text-bad' : undefined}>
              第 {line} 行：{value ? laneText(value) : error}
            </li>
          ))}
        </ul>
      )}
      {refusal && <AlertLine>{refusal}</AlertLine>}
      {importing.isSuccess && <StatusLine tone="good">已导入 {importing.data.length} 条海运运价</StatusLine>}
      <div className="row wrap">
        <Button disabled={isBlank} onClick={() => setIsShown(true)}>
          解析预览
        </Button>
        <Button
          kind={lanes.length > 0 ? 'primary' : undefined}
          busy={busy}
          disabled={lanes.length === 0 || lanes.length < preview.length}
          onClick={() => importing.mutate({ rows: lanes, from: pasted })}
        >
          确认导入 {lanes.length} 条
        </Button>
      </div>
    </Fold>
  );
}

/** Of two forwarders both lists stay; in one that was corrected some line is the same, or all ways are. */
function isCorrected(earlier: readonly LaneRateInput[], rows: readonly LaneRateInput[]): boolean {
  const isSameWay = (row: LaneRateInput, place: number) => wayOf(row) === wayOf(earlier[place]);
  const isKnown = (row: LaneRateInput) =>
    earlier.some((one) => wayOf(one) === wayOf(row) && one.rate === row.rate);
  return rows.some(isKnown) || (rows.length === earlier.length && rows.every(isSameWay));
}

function wayOf(lane: LaneRateInput | undefined): string {
  return JSON.stringify([lane?.originPort, lane?.destinationPort, lane?.containerType]);
}

function isAsTyped(lane: LaneRate, row: LaneRateInput): boolean {
  return Object.entries(row).every(([field, value]) => lane[field as keyof LaneRateInput] === value);
}

const nothing = { preview: [], fault: '' };

function previewOf(text: string, terms: Validity & { currency: Currency }) {
  try {
    return { preview: parseLanePaste(text, terms), fault: '' };
  } catch (error) {
    return { preview: [], fault: (error as Error).message };
  }
}

function laneText(lane: LaneRateInput): string {
  const price = `${lane.rate} ${lane.currency}/${laneUnitLabel(lane.unit)}`;
  const ports = `${lane.originPort} → ${lane.destinationPort}`;
  return `${ports} · ${lane.containerType} · ${price} · ${lane.validFrom} 至 ${lane.validUntil}`;
}
