import { networkRoutes } from '../../routes/network.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';
import { logNetworkStatus } from '../network-status-line.ts';
import { reconnectLinkedAccounts } from '../returning-accounts.ts';

export function networkFeature(base: Foundation): Feature {
  const { network } = base;
  const onChange = (owner: string) => {
    logNetworkStatus(base, owner);
    return reconnectLinkedAccounts(base, owner);
  };
  return {
    name: 'network',
    routes: { '/api/v1': networkRoutes({ network, onChange }) },
    start: () => logNetworkStatus(base, 'u_admin'),
    close: () => network.close(),
  };
}
