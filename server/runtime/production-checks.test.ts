import { expect, test } from 'vitest';
import { refuseUnsafeProduction } from './production-checks.ts';

const safe = {
  nodeEnv: 'production',
  databaseClient: 'mysql',
  sessionMasterKey: Buffer.alloc(32, 1).toString('base64'),
  seedDemo: false,
  enableDemoProvider: false,
  autoMigrate: false,
  officialOnly: true,
  metaGraphBaseUrl: undefined,
} as const;

test.each([
  [{}, null],
  [{ nodeEnv: 'development', databaseClient: 'embedded', autoMigrate: true }, null],
  [{ nodeEnv: 'development', seedDemo: true }, 'Demo seed requires the Demo Provider to be enabled'],
  [{ databaseClient: 'postgres' }, 'DATABASE_CLIENT must be mysql in production'],
  [{ sessionMasterKey: 'c2hvcnQ=' }, 'SESSION_MASTER_KEY must decode to exactly 32 bytes in production'],
  [{ enableDemoProvider: true }, 'Demo features must be disabled in production'],
  [{ autoMigrate: true }, 'AUTO_MIGRATE must be false in production'],
  [{ officialOnly: false }, 'WHATSAPP_OFFICIAL_ONLY must be true in production'],
  [
    { metaGraphBaseUrl: 'https://graph.example' },
    'META_GRAPH_BASE_URL must use the official Graph API origin',
  ],
] as const)('%o: %s', (change, problem) => {
  const check = () => refuseUnsafeProduction({ ...safe, ...change });
  if (problem === null) expect(check).not.toThrow();
  else expect(check).toThrow(problem);
});
