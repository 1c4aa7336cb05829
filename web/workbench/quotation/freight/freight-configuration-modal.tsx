import { type ComponentType, Suspense, useState } from 'react';
import { Button } from '../../../ui/button.tsx';
import { ConfirmDialog } from '../../../ui/confirm-dialog.tsx';
import { Modal } from '../../../ui/modal.tsx';
import { StatusLine } from '../../../ui/notes.tsx';
import { onDemand } from '../../../ui/on-demand.tsx';
import { Segments } from '../../../ui/segments.tsx';
import { GuardScope, useGuardScope } from '../../../ui/use-unsaved-changes-guard.ts';

export type FreightSection = 'freight' | 'shipment-fees' | 'ocean';

const sections: Record<FreightSection, { label: string; Content: ComponentType }> = {
  freight: {
    label: '国内运费',
    Content: onDemand(
      async () => (await import('../../../settings/pricing/freight-settings.tsx')).FreightSettings,
    ),
  },
  'shipment-fees': {
    label: '按票费用',
    Content: onDemand(async () => (await import('./shipment-fee-settings.tsx')).ShipmentFeeSettings),
  },
  ocean: {
    label: '海运运价',
    Content: onDemand(
      async () => (await import('../../../settings/pricing/lane-rate-settings.tsx')).LaneRateSettings,
    ),
  },
};
const sectionOptions = (Object.keys(sections) as FreightSection[]).map((value) => ({
  value,
  label: sections[value].label,
}));

interface FreightConfigurationModalProps {
  initialSection: FreightSection;
  onClose: () => void;
}

/** The settings that a price rests on, without leaving the quotation that is being priced. */
export function FreightConfigurationModal({ initialSection, onClose }: FreightConfigurationModalProps) {
  const [section, setSection] = useState(initialSection);
  const { scope, isUnsaved, isSaving } = useGuardScope();
  /** Waits until the user gives up what they typed. */
  const [held, setHeld] = useState<{ next: () => void }>();
  const { Content } = sections[section];

  function leaveFor(next: () => void) {
    if (isUnsaved()) setHeld({ next });
    else next();
  }

  return (
    <Modal
      title="配置运费 · 当前报价保留"
      width="wide"
      locked={isSaving}
      onClose={() => leaveFor(onClose)}
      actions={
        <Button kind="primary" disabled={isSaving} onClick={() => leaveFor(onClose)}>
          返回报价并重新核算
        </Button>
      }
    >
      <GuardScope value={scope}>
        <p className="note">在本窗口保存所需配置，再返回原报价继续核算。客户、产品、数量和已填条款会保留。</p>
        <Segments
          label="运费配置分区"
          value={section}
          options={sectionOptions.map((option) => ({ ...option, disabled: isSaving }))}
          onChange={(next) => {
            if (next !== section) leaveFor(() => setSection(next));
          }}
        />
        <Suspense fallback={<StatusLine busy>正在打开运费配置…</StatusLine>}>
          <Content key={section} />
        </Suspense>
      </GuardScope>
      {held && (
        <ConfirmDialog
          title="运费配置尚未保存"
          message="要放弃本分区未保存的配置吗？"
          consequences={['本次报价的客户、产品、数量及草稿仍保留。', '返回后可重新打开配置。']}
          confirmLabel="放弃未保存配置"
          intent="save"
          onClose={() => setHeld(undefined)}
          onConfirm={() => {
            setHeld(undefined);
            held.next();
          }}
        />
      )}
    </Modal>
  );
}
