import {
  pricingSettingsSchema,
  type WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Field, Fields } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';
import { profitModeLabels } from '../../workbench/products/product-labels.ts';
import { SectionForm } from '../business/section-form.tsx';
import { useSectionForm } from '../business/use-section-form.ts';

type Pricing = WorkbenchSettings['pricing'];

interface PricingDefaultsProps {
  settings: WorkbenchSettings;
  /** Stands in a window, not on the settings page. */
  inside?: boolean;
}

/** What a product earns whose owner said nothing about it. */
export function PricingDefaults({ settings, inside = false }: PricingDefaultsProps) {
  const form = useSectionForm<Pricing, WorkbenchSettings>({
    settings,
    queryKey: queryKeys.workbenchSettings,
    sectionOf: ({ pricing }) => pricing,
    schema: pricingSettingsSchema,
    read: apiClient.workbenchSettings,
    save: async (section, latest) => ({ ...latest, pricing: await apiClient.savePricingSettings(section) }),
    refresh: refreshPricing,
  });
  const { data, edit, errorOf } = form;
  return (
    <SectionForm
      id="pricing"
      title={inside ? '报价默认' : '报价默认设置'}
      label="报价默认"
      form={form}
      saveLabel="保存默认设置"
      savedText="已保存提交时的默认设置，后续修改请另行保存"
      inside={inside}
    >
      <p className="note">只影响当前用户。产品已填写的值优先，单次报价可临时覆盖利润；不会修改产品默认值。</p>
      <Fields>
        <Field label="默认利润模式">
          <Select
            value={data.profitMode}
            onChange={({ target }) => edit({ profitMode: target.value as Pricing['profitMode'] })}
          >
            {Object.entries(profitModeLabels).map(([mode, label]) => (
              <option key={mode} value={mode}>
                {label}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="默认利润率" error={errorOf('profitRate')}>
          <AmountInput
            name="profitRate"
            unit="%"
            placeholder="不预填固定数值"
            value={data.profitRate}
            onChange={(profitRate) => edit({ profitRate })}
          />
        </Field>
        <Field label="默认利润底线" error={errorOf('minProfitRate')}>
          <AmountInput
            name="minProfitRate"
            unit="%"
            placeholder="空或 0 不启用警告"
            value={data.minProfitRate}
            onChange={(minProfitRate) => edit({ minProfitRate })}
          />
        </Field>
      </Fields>
      <p className="note">毛利率按实际利润 ÷ 最终成交价计算，佣金已扣除。售价毛利模式不能设置为 100%。</p>
    </SectionForm>
  );
}
