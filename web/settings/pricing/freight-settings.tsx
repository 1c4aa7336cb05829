import { useMutation, useQuery } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  checkFreightDraft,
  emptyFreightDraft,
  type FreightConfig,
  type FreightDraft,
  freightConfigSchema,
  REFERENCE_RANGES,
  validateFreightConfig,
} from '../../../shared/pricing/freight-config.ts';
import type { FreightSettings as StoredFreight } from '../../../shared/pricing/freight-settings.ts';
import { freightRateValidity, freightToday } from '../../../shared/pricing/freight-validity.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { overLatest } from '../../editing/merge-changes.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Table } from '../../ui/lists/table.tsx';
import { AlertLine, Remark, StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { SectionForm } from '../business/section-form.tsx';
import { useSectionForm } from '../business/use-section-form.ts';

const MOST_TRUCKS = 30;
const emptyDraft = emptyFreightDraft();
const distanceBands = ['≤300km', '≤800km', '>800km'];

type Truck = FreightDraft['trucks'][number];
type Band = FreightDraft['ltl'][number];

const truckColumns: [field: Exclude<keyof Truck, 'model'>, label: string][] = [
  ['baseFee', '起步价 / 元'],
  ['ratePerKm', '元 / 公里'],
  ['capacityKg', '载重 / kg'],
  ['capacityCbm', '容积 / CBM'],
];
const bandColumns: [field: Exclude<keyof Band, 'maxKm'>, label: string][] = [
  ['ratePerCbm', '元 / CBM'],
  ['ratePerKg', '元 / kg'],
  ['minCharge', '最低一票 / 元'],
];

const { truckPerKm, ltlPerCbm } = REFERENCE_RANGES;
const hints = [
  `元 / 公里：${truckPerKm.min}–${truckPerKm.max} 元/公里；${truckPerKm.hint}。`,
  `元 / CBM：${ltlPerCbm.min}–${ltlPerCbm.max} 元/CBM；${ltlPerCbm.hint}。`,
  '其他：暂无统一行业区间，请按货代报价填写。以上仅参考，不参与计算。',
];

/** What the owner pays for transport inside the country. */
export function FreightSettings() {
  const { data: settings, error, isFetching, refetch } = useQuery(queries.freightSettings);
  if (settings) return <FreightForm settings={settings} />;
  return error ? (
    <LoadError message={error.message} busy={isFetching} onRetry={refetch} />
  ) : (
    <StatusLine busy>正在读取运费配置…</StatusLine>
  );
}

function FreightForm({ settings }: { settings: StoredFreight }) {
  const today = freightToday();
  const form = useSectionForm<FreightConfig, StoredFreight, FreightDraft>({
    settings,
    queryKey: queryKeys.freightSettings,
    sectionOf: ({ config }) => config ?? emptyDraft,
    schema: freightConfigSchema,
    read: apiClient.freightSettings,
    save: apiClient.saveFreight,
    refresh: refreshPricing,
    // Trucks without any number are left out.
    prepare: (typed) => checkFreightDraft({ updatedAt: today, ...typed }, today).config ?? typed,
  });
  const { data: draft, edit } = form;
  const { trucks, ltl, note = '', updatedAt = today } = draft;
  const { ready, missing } = checkFreightDraft({ ...draft, updatedAt }, today);
  // How old the rates are is told above.
  const { warnings } = validateFreightConfig({ ...draft, updatedAt: today }, today);

  const setTruck = (index: number, changes: Partial<Truck>) =>
    edit({ trucks: trucks.map((truck, place) => (place === index ? { ...truck, ...changes } : truck)) });
  const setBand = (index: number, changes: Partial<Band>) =>
    edit({ ltl: ltl.map((band, place) => (place === index ? { ...band, ...changes } : band)) });

  return (
    <SectionForm
      id="freight"
      title="运费"
      label="国内运费"
      form={form}
      saveLabel="保存运费配置"
      savedText="已保存提交时的运费配置，后续修改请另行保存"
      isReady={ready}
      inside
    >
      <p className="note">
        最后更新：{settings.config?.updatedAt ?? '未配置'}
        {!ready && `（你还差 ${missing.length} 项没填）`}
      </p>
      <p className="note">
        所有运价由你填写，空值不参与计算；参考区间不会自动填入。整车至少填一种，其余空行可保留或删除。
      </p>
      {settings.config && <RateAge config={settings.config} today={today} busy={form.busy} />}
      <Fields>
        <Field label="运价最后更新">
          <Input type="date" value={updatedAt} onChange={({ target }) => edit({ updatedAt: target.value })} />
        </Field>
      </Fields>
      <h4 className="strong">整车 · CNY</h4>
      <RateTable heads={['车型', ...truckColumns.map(([, label]) => label), '']}>
        {trucks.map((truck, index) => (
          <tr key={index}>
            <td>
              <Input
                aria-label={`车型，第 ${index + 1} 行`}
                maxLength={80}
                value={truck.model}
                onChange={({ target }) => setTruck(index, { model: target.value })}
              />
            </td>
            {truckColumns.map(([field, label]) => (
              <RateCell
                key={field}
                label={`${truck.model} ${label}`}
                value={truck[field]}
                onChange={(value) => setTruck(index, { [field]: value })}
              />
            ))}
            <td>
              <Button kind="plain" size="small" onClick={() => edit({ trucks: trucks.toSpliced(index, 1) })}>
                删除
              </Button>
            </td>
          </tr>
        ))}
      </RateTable>
      <div>
        <Button
          size="small"
          disabled={trucks.length >= MOST_TRUCKS}
          onClick={() =>
            edit({
              trucks: [
                ...trucks,
                { model: '新车型', baseFee: null, ratePerKm: null, capacityKg: null, capacityCbm: null },
              ],
            })
          }
        >
          <Plus />
          添加车型
        </Button>
      </div>
      <h4 className="strong">零担 · CNY</h4>
      <RateTable heads={['距离档', ...bandColumns.map(([, label]) => label)]}>
        {ltl.map((band, index) => (
          <tr key={index}>
            <td>{distanceBands[index]}</td>
            {bandColumns.map(([field, label]) => (
              <RateCell
                key={field}
                label={`${distanceBands[index]} ${label}`}
                value={band[field]}
                onChange={(value) => setBand(index, { [field]: value })}
              />
            ))}
          </tr>
        ))}
      </RateTable>
      {hints.map((hint) => (
        <p key={hint} className="note">
          {hint}
        </p>
      ))}
      <Field label="来源备注">
        <Input
          placeholder="例如：本月向货代询价"
          maxLength={1000}
          value={note}
          onChange={({ target }) => edit({ note: target.value })}
        />
      </Field>
      {form.dirty && missing.length > 0 && <p className="soft">尚未填写：{missing.join('；')}</p>}
      {warnings.length > 0 && <Remark tone="attention">{warnings.join('；')}</Remark>}
    </SectionForm>
  );
}

function RateTable({ heads, children }: { heads: string[]; children: ReactNode }) {
  return (
    <Table>
      <thead>
        <tr>
          {heads.map((head) => (
            <th key={head}>{head}</th>
          ))}
        </tr>
      </thead>
      <tbody>{children}</tbody>
    </Table>
  );
}

interface RateCellProps {
  label: string;
  value: number | null;
  onChange: (value: number | null) => void;
}

function RateCell({ label, value, onChange }: RateCellProps) {
  return (
    <td>
      <AmountInput aria-label={label} placeholder="未配置" value={value} onChange={onChange} />
    </td>
  );
}

/** Old rates make quotations an estimate: the user confirms them without typing them again. */
function RateAge({ config, today, busy }: { config: FreightConfig; today: string; busy: boolean }) {
  const { ageDays, needsReview, expired, overdueDays } = freightRateValidity(config.updatedAt, today);
  const confirming = useMutation({
    async mutationFn() {
      // Another window may have saved newer ones.
      const latest = await apiClient.freightSettings();
      const reviewed = { ...config, updatedAt: today };
      return apiClient.saveFreight(overLatest(reviewed, config, latest.config ?? config).whole);
    },
    onSuccess: (saved) => queryClient.setQueryData(queryKeys.freightSettings, saved),
    onSettled: refreshPricing,
  });
  if (!needsReview) return null;
  return (
    <Remark tone="attention">
      <div className="row wrap">
        {expired
          ? `运价已过期 ${overdueDays} 天，报价将标注为估算`
          : `运价已 ${ageDays} 天未更新，建议向货代复核`}
        <Button size="small" busy={confirming.isPending} disabled={busy} onClick={() => confirming.mutate()}>
          我已复核，更新为今天
        </Button>
      </div>
      {confirming.error && <AlertLine>{confirming.error.message}</AlertLine>}
    </Remark>
  );
}
