import { Fold } from '../ui/fold.tsx';

const lastSteps = {
  qr: '扫描电脑上的二维码',
  phone: '选择“用电话号码关联”，输入电脑上的 8 位配对码',
};

export type LinkingMethod = keyof typeof lastSteps;

/** The way through the phone's menus to the place where the code is wanted. */
export function PhoneLinkingSteps({ mode }: { mode: LinkingMethod }) {
  const lastStep = lastSteps[mode];
  return (
    <Fold title="iPhone / Android 操作指引">
      <p>
        <span className="strong">iPhone：</span>
        WhatsApp → 右下角“设置” → 已关联的设备 → 关联设备 → {lastStep}。
      </p>
      <p>
        <span className="strong">Android：</span>
        WhatsApp → 右上角 ⋮ → 已关联的设备 → 关联设备 → {lastStep}。
      </p>
    </Fold>
  );
}
