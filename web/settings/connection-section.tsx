import { Suspense, useState } from 'react';
import { NetworkProxyCard } from '../network/network-proxy-card.tsx';
import { Fold } from '../ui/fold.tsx';
import { StatusLine } from '../ui/notes.tsx';
import { onDemand } from '../ui/on-demand.tsx';
import { DataSourceSettings } from './pricing/data-source-settings.tsx';
import { RuntimeCard } from './runtime-card.tsx';

const ChannelAccessSettings = onDemand(
  async () => (await import('./accounts/channel-access-settings.tsx')).ChannelAccessSettings,
);

export function ConnectionSection() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <NetworkProxyCard />
      <Fold id="data-sources" form="card" title="数据源">
        <DataSourceSettings />
      </Fold>
      <RuntimeCard />
      <Fold id="channels" form="card" title="更多通道配置" open={isOpen} onToggle={setIsOpen}>
        {isOpen && (
          <Suspense fallback={<StatusLine busy>正在读取…</StatusLine>}>
            <ChannelAccessSettings />
          </Suspense>
        )}
      </Fold>
    </>
  );
}
