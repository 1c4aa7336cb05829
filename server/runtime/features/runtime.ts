import { readRuntimeSync } from '../../../tools/runtime/runtime-record.ts';
import { capabilityRoutes, healthRoutes } from '../../routes/health.ts';
import { workbenchRuntimeRoutes } from '../../routes/runtime.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function runtimeFeature(base: Foundation): Feature {
  const { config, channels } = base;
  let isShuttingDown = false;
  const health = healthRoutes({
    ...base,
    activeConnections: () => channels.activeConnectionCount(),
    isShuttingDown: () => isShuttingDown,
    requestedPort: config.port,
    runtimeRecord: readRuntimeSync,
  });
  return {
    name: 'runtime',
    routes: {
      '/api/health': health,
      '/api/v1': capabilityRoutes({ ...config, ...base }),
      '/api/v1/workbench': workbenchRuntimeRoutes(base),
    },
    stop() {
      isShuttingDown = true;
    },
  };
}
