import { pino } from 'pino';
import type { AppConfig } from '../config.ts';
import { tidyTables } from '../db/engine/tidy-tables.ts';
import { openDatabase } from '../db/open-database.ts';
import { assembleApp } from './assemble-app.ts';
import { buildServices } from './build-services.ts';
import { closeRuntime } from './close-runtime.ts';
import { sweepExpiredMedia } from './expired-media.ts';
import { logOutput } from './log-output.ts';
import { logNetworkStatus } from './network-status-line.ts';
import { refuseUnsafeProduction } from './production-checks.ts';
import { startRecoveries } from './start-recoveries.ts';

const HOUR_MS = 3_600_000;
const TIDY_MS = 10 * 60_000;

const secretFields = [
  'authorization',
  'cookie',
  'accessToken',
  'apiKey',
  'appSecret',
  'verifyToken',
  'qrDataUrl',
  'body',
];

export type AppRuntime = Awaited<ReturnType<typeof createAppRuntime>>;

/** Builds the whole server, ready to listen. When a step fails, what was begun is closed again. */
export async function createAppRuntime(config: AppConfig) {
  refuseUnsafeProduction(config);
  const isTest = config.nodeEnv === 'test';
  const logger = pino({ enabled: !isTest, redact: { paths: secretFields, censor: '[Redacted]' } }, logOutput);
  const database = await openDatabase(config);
  const services = await orClose(buildServices({ config, logger, database }), () => database.close());
  logNetworkStatus(services, 'u_admin');

  let closing: Promise<void> | undefined;
  const sweep = setInterval(() => sweepExpiredMedia(services).catch(() => {}), HOUR_MS).unref();
  const tidying = setInterval(
    () => tidyTables(database, config.embeddedDbPath).catch(() => {}),
    TIDY_MS,
  ).unref();
  const close = () => {
    clearInterval(sweep);
    clearInterval(tidying);
    closing ??= closeRuntime(services);
    return closing;
  };
  assembleApp(services, () => closing !== undefined);
  await orClose(startRecoveries(services), close);
  return { ...services, close };
}

async function orClose<Result>(step: Promise<Result>, close: () => Promise<void>): Promise<Result> {
  try {
    return await step;
  } catch (error) {
    await close().catch(() => {});
    throw error;
  }
}
