import { operationRoutes } from '../../routes/operations.ts';
import { UpdateChecker } from '../../services/operations/update-checker.ts';
import type { Feature } from '../feature.ts';
import type { Foundation } from '../foundation.ts';

export function operationsFeature(base: Foundation): Feature {
  const { settings, version, logger, now } = base;
  const log = (line: string) => logger.info(line);
  const updates = new UpdateChecker({ settings, currentVersion: version, log, now });
  return { name: 'operations', routes: { '/api/v1/workbench': operationRoutes({ ...base, updates }) } };
}
