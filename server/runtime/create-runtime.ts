import { type Logger, pino } from 'pino';
import type { AppConfig } from '../config.ts';
import type { Database } from '../db/engine/database.ts';
import { tidyTables } from '../db/engine/tidy-tables.ts';
import { migrate, refuseOutdated, type UpgradeListener } from '../db/migrations/migrate.ts';
import { openDatabase } from '../db/open-database.ts';
import { Repository } from '../db/repository.ts';
import { seed } from '../db/seeding/default-preferences.ts';
import { seedDemo } from '../db/seeding/demo-data.ts';
import { retireTranslationProvider } from '../db/seeding/retired-translation-provider.ts';
import { buildFeatures } from './all-features.ts';
import { assembleApp } from './assemble-app.ts';
import { closeRuntime } from './close-runtime.ts';
import type { Feature } from './feature.ts';
import { buildFoundation } from './foundation.ts';
import { discreet, logOutput } from './log-output.ts';
import { refuseUnsafeProduction } from './production-checks.ts';

const TIDY_MS = 10 * 60_000;

export type AppRuntime = Awaited<ReturnType<typeof createAppRuntime>>;

/** Builds the whole server, ready to listen. When a step fails, what was begun is closed again. */
export async function createAppRuntime(config: AppConfig, tellUpgrade?: UpgradeListener) {
  refuseUnsafeProduction(config);
  const isTest = config.nodeEnv === 'test';
  const logger = pino({ enabled: !isTest, ...discreet }, logOutput);
  const database = await openDatabase(config);
  const { base, features } = await orClose(buildServer({ config, logger, database }, tellUpgrade), () =>
    database.close(),
  );

  let closing: Promise<void> | undefined;
  const tidying = setInterval(
    () => tidyTables(database, config.embeddedDbPath).catch(() => {}),
    TIDY_MS,
  ).unref();
  const close = () => {
    clearInterval(tidying);
    closing ??= closeRuntime(base, features);
    return closing;
  };
  await orClose(startFeatures(features), close);
  return { ...base, features, close };
}

/** Everything at its place, and nothing at work. */
export async function buildServer(
  given: { config: AppConfig; logger: Logger; database: Database },
  tellUpgrade?: UpgradeListener,
) {
  if (given.config.autoMigrate) await migrate(given.database, tellUpgrade);
  else await refuseOutdated(given.database);
  await prepareDatabase(given.database, given.config);
  const base = await buildFoundation(given);
  const features = await buildFeatures(base);
  assembleApp(base, features);
  return { base, features };
}

async function prepareDatabase(database: Database, config: AppConfig): Promise<void> {
  const repository = new Repository(database);
  await seed(database);
  await retireTranslationProvider(database);
  if (config.officialOnly) await repository.enforceOfficialIntegrationPreference();
  if (config.seedDemo) await seedDemo(database, repository, config);
}

async function startFeatures(features: Feature[]): Promise<void> {
  for (const feature of features) await feature.start?.();
}

async function orClose<Result>(step: Promise<Result>, close: () => Promise<void>): Promise<Result> {
  try {
    return await step;
  } catch (error) {
    await close().catch(() => {});
    throw error;
  }
}
