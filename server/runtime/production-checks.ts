import type { AppConfig } from '../config.ts';
import { GRAPH_API_URL } from '../network/meta-addresses.ts';

type CheckedSettings = Pick<
  AppConfig,
  | 'nodeEnv'
  | 'databaseClient'
  | 'sessionMasterKey'
  | 'seedDemo'
  | 'enableDemoProvider'
  | 'autoMigrate'
  | 'officialOnly'
  | 'metaGraphBaseUrl'
>;

/** The second line of defence, for a configuration that did not come from the environment. */
export function refuseUnsafeProduction(config: CheckedSettings): void {
  if (config.seedDemo && !config.enableDemoProvider) {
    throw new Error('Demo seed requires the Demo Provider to be enabled');
  }
  if (config.nodeEnv !== 'production') return;
  const key = Buffer.from(config.sessionMasterKey ?? '', 'base64');
  const graphUrl = (config.metaGraphBaseUrl ?? GRAPH_API_URL).replace(/\/+$/, '');
  const rules: [boolean, string][] = [
    [config.databaseClient === 'mysql', 'DATABASE_CLIENT must be mysql in production'],
    [key.length === 32, 'SESSION_MASTER_KEY must decode to exactly 32 bytes in production'],
    [!config.seedDemo && !config.enableDemoProvider, 'Demo features must be disabled in production'],
    [!config.autoMigrate, 'AUTO_MIGRATE must be false in production'],
    [config.officialOnly, 'WHATSAPP_OFFICIAL_ONLY must be true in production'],
    [graphUrl === GRAPH_API_URL, 'META_GRAPH_BASE_URL must use the official Graph API origin in production'],
  ];
  const broken = rules.find(([isKept]) => !isKept);
  if (broken) throw new Error(broken[1]);
}
