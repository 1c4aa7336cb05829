import { accountRoutes } from '../../routes/accounts/accounts.ts';
import { channelPreferenceRoutes } from '../../routes/accounts/channel-preference.ts';
import { linkedDeviceRoutes } from '../../routes/accounts/linked-device.ts';
import { metaAppRoutes } from '../../routes/accounts/meta-apps.ts';
import { routingRuleRoutes } from '../../routes/accounts/routing-rules.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function accountsFeature(base: Foundation): Feature {
  const { removal, repository, hub } = base;
  return {
    name: 'accounts',
    routes: {
      '/api/v1': [
        channelPreferenceRoutes(base),
        metaAppRoutes(base),
        accountRoutes(base),
        linkedDeviceRoutes(base),
        routingRuleRoutes(base),
      ],
    },
    async start() {
      await removal.resumeCleanup();
      for (const { id, ownerUserId } of await repository.accountsOfAllOwners()) {
        hub.registerAccountOwner(ownerUserId, id);
      }
    },
  };
}
