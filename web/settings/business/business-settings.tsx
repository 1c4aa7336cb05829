import { useQuery } from '@tanstack/react-query';
import { queries } from '../../api/query-table.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Button } from '../../ui/button.tsx';
import { Card } from '../../ui/card.tsx';
import { Fold } from '../../ui/fold.tsx';
import { leadTo } from '../../ui/lead-to.ts';
import { StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Chip, Chips } from '../../ui/segments.tsx';
import { ShipmentFeeSettings } from '../../workbench/quotation/freight/shipment-fee-settings.tsx';
import { CompanyOriginPanel } from '../documents/company-origin-panel.tsx';
import { DocumentDefaults } from '../documents/document-defaults.tsx';
import { FreightSettings } from '../pricing/freight-settings.tsx';
import { LaneRateSettings } from '../pricing/lane-rate-settings.tsx';
import { PricingDefaults } from '../pricing/pricing-defaults.tsx';
import { BusinessPricingForm } from './business-pricing-form.tsx';
import { IdentityForm } from './identity-form.tsx';
import { PrivacyForm } from './privacy-form.tsx';

/** The ways to the sections below, by their anchors. */
const sections = {
  identity: '基础身份',
  'company-origin': '公司资料',
  'business-pricing': '发货地与利润',
  'shipment-fees': '按票费用',
  freight: '国内运费',
  ocean: '海运运价',
  pricing: '报价与单据默认',
  privacy: '红线与隐私',
};

/** Who the owner is to customers, how they earn, and what nobody may be told. */
export function BusinessSettingsSections() {
  const { openQuotes } = useShell();
  const { data: settings, error, isFetching, refetch } = useQuery(queries.workbenchSettings);
  if (!settings) {
    return error ? (
      <LoadError message={error.message} busy={isFetching} onRetry={refetch} />
    ) : (
      <StatusLine busy>正在读取业务资料</StatusLine>
    );
  }
  return (
    <>
      <div className="stack">
        <Chips label="业务资料分区">
          {Object.entries(sections).map(([anchor, label]) => (
            <Chip key={anchor} onClick={() => leadTo(document.getElementById(anchor), 'start')}>
              {label}
            </Chip>
          ))}
        </Chips>
        <p className="note">
          每个分区独立保存。请在修改所在分区点击保存；保存身份不会一并保存付款条款、发货地或运费。已生成的单据保留原快照。
        </p>
      </div>
      <IdentityForm settings={settings} />
      <CompanyOriginPanel />
      <BusinessPricingForm settings={settings} />
      <Fold form="card" title="进阶：运费、费用模板与海运运价（按需展开）">
        <FreightSettings />
        <ShipmentFeeSettings />
        <LaneRateSettings />
      </Fold>
      <Card
        id="products"
        title="产品资料"
        note="产品资料统一在产品库维护"
        actions={<Button onClick={() => openQuotes('products')}>前往产品库</Button>}
      />
      <PricingDefaults settings={settings} />
      <Fold form="card" title="单据默认：抬头、付款、收款与条款（按需展开）">
        <DocumentDefaults />
      </Fold>
      <PrivacyForm settings={settings} />
    </>
  );
}
