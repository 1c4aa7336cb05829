import type { NetworkRoute, NetworkSource, NetworkStatus } from '../../shared/network/network-status.ts';
import { LatinText } from '../ui/latin-text.tsx';

const networkSourceLabels: Record<NetworkSource, string> = {
  settings: '手动设置',
  environment: '系统配置',
  direct: '直接连接',
};

/** Which way is really taken, whatever the form below it says. */
export function EffectiveNetworkSummary({ status }: { status: NetworkStatus | undefined }) {
  return (
    <div className="stack" data-gap="tight">
      <h3 className="strong">当前实际使用</h3>
      {status ? (
        <>
          <Route name="WhatsApp" route={status.whatsapp} mode={status.mode} />
          <Route name="Meta" route={status.meta} mode={status.mode} />
        </>
      ) : (
        <p className="soft">正在读取…</p>
      )}
    </div>
  );
}

function Route({ name, route, mode }: { name: string; route: NetworkRoute } & Pick<NetworkStatus, 'mode'>) {
  const source = mode === 'direct' ? '直接连接（已覆盖系统配置）' : networkSourceLabels[route.source];
  return (
    <p>
      {name}：<LatinText text={route.address} /> <span className="note">来源：{source}</span>
    </p>
  );
}
