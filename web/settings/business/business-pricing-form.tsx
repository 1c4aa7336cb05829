import { Plus } from 'lucide-react';
import { Fragment } from 'react';
import {
  type BusinessPricing,
  businessPricingSchema,
  type WorkbenchSettings,
} from '../../../shared/settings/workbench-settings.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { refreshPricing } from '../../api/refresh.ts';
import { AmountInput } from '../../ui/amount-input.tsx';
import { Button } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { Section } from '../../ui/editor.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';
import styles from './business-pricing-form.module.css';
import { SectionForm } from './section-form.tsx';
import { useSectionForm } from './use-section-form.ts';

const MOST_ORIGINS = 50;
const tiers = { floor: '底线', target: '目标', list: '挂牌' };

/** An emptied margin is no margin of 0. */
type Typed = Omit<BusinessPricing, 'marginTiers'> & {
  marginTiers: Record<keyof typeof tiers, number | null> & { allowCustom: boolean };
};

/** Where goods leave from, and what they have to earn. */
export function BusinessPricingForm({ settings }: { settings: WorkbenchSettings }) {
  const form = useSectionForm<BusinessPricing, WorkbenchSettings, Typed>({
    settings,
    queryKey: queryKeys.workbenchSettings,
    sectionOf: ({ business }) => business,
    schema: businessPricingSchema,
    read: apiClient.workbenchSettings,
    save: apiClient.saveBusinessPricing,
    refresh: refreshPricing,
  });
  const { data, edit, errorOf } = form;
  const { marginTiers } = data;

  return (
    <SectionForm
      id="business-pricing"
      title="企业类型与发货地"
      label="发货地与利润"
      form={form}
      saveLabel="保存业务报价参数"
      savedText="已保存提交时的发货地与利润，后续修改请另行保存"
    >
      <Fields size="wide">
        <Field
          label="企业类型"
          hint="企业类型用于退税口径说明；退税率按产品维护。可以保存多个工厂或发货地。"
          span="two"
        >
          <Select
            value={data.taxMode}
            onChange={({ target }) => edit({ taxMode: target.value as BusinessPricing['taxMode'] })}
          >
            <option value="trade">外贸企业</option>
            <option value="manufacture">生产型企业</option>
          </Select>
        </Field>
      </Fields>
      <Origins origins={data.origins} onChange={(origins) => edit({ origins })} errorOf={errorOf} />
      <Section title="利润档位（售价毛利）">
        <Fields>
          {(Object.keys(tiers) as (keyof typeof tiers)[]).map((tier) => (
            <Field key={tier} label={tiers[tier]} error={errorOf(`marginTiers.${tier}`)}>
              <AmountInput
                name={`marginTiers.${tier}`}
                unit="%"
                value={marginTiers[tier]}
                onChange={(value) => edit({ marginTiers: { ...marginTiers, [tier]: value } })}
              />
            </Field>
          ))}
        </Fields>
        <div>
          <Check
            checked={marginTiers.allowCustom}
            onChange={({ target }) => edit({ marginTiers: { ...marginTiers, allowCustom: target.checked } })}
          >
            允许自定义
          </Check>
        </div>
        <p className="note">目标档作为建议价；旧产品利润字段保留，新的报价工作台使用这里的三档毛利。</p>
      </Section>
    </SectionForm>
  );
}

type Origin = BusinessPricing['origins'][number];

const withDefault = (origins: readonly Origin[], index: number): Origin[] =>
  origins.map((origin, place) => ({ ...origin, isDefault: place === index }));

interface OriginsProps {
  origins: Origin[];
  onChange: (origins: Origin[]) => void;
  errorOf: (field: string) => string | undefined;
}

function Origins({ origins, onChange, errorOf }: OriginsProps) {
  const change = (index: number, changes: Partial<Origin>) =>
    onChange(origins.map((origin, place) => (place === index ? { ...origin, ...changes } : origin)));
  const text = (index: number, field: 'name' | 'address', label: string) => {
    const name = `origins.${index}.${field}`;
    return (
      <Input
        name={name}
        aria-label={`${label}，第 ${index + 1} 处`}
        aria-invalid={errorOf(name) !== undefined}
        value={origins[index]?.[field]}
        onChange={(event) => change(index, { [field]: event.target.value })}
      />
    );
  };

  return (
    <div className="stack">
      {origins.length > 0 && (
        <div className={styles.origins}>
          <span className="note">名称</span>
          <span className="note">地址</span>
          <span />
          <span />
          {origins.map((origin, index) => (
            <Fragment key={index}>
              {text(index, 'name', '名称')}
              {text(index, 'address', '地址')}
              <Check
                type="radio"
                name="default-origin"
                checked={origin.isDefault}
                onChange={() => onChange(withDefault(origins, index))}
              >
                默认
              </Check>
              <Button
                kind="plain"
                onClick={() => {
                  const others = origins.toSpliced(index, 1);
                  onChange(origin.isDefault ? withDefault(others, 0) : others);
                }}
              >
                删除
              </Button>
            </Fragment>
          ))}
        </div>
      )}
      <div>
        <Button
          size="small"
          disabled={origins.length >= MOST_ORIGINS}
          onClick={() => onChange([...origins, { name: '', address: '', isDefault: origins.length === 0 }])}
        >
          <Plus />
          添加工厂 / 发货地
        </Button>
      </div>
    </div>
  );
}
