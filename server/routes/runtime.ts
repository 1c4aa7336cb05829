import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import { Router } from 'express';
import type { RuntimeInformation } from '../../shared/runtime/runtime-information.ts';
import { dataRoot } from '../../tools/runtime/roots.ts';
import { readRuntimeSync } from '../../tools/runtime/runtime-record.ts';
import { ownerOf } from '../http/owner.ts';
import { asyncRoute } from '../http/route.ts';
import { type NetworkProxyService, networkSourceLabels, proxyAddress } from '../network/proxy-service.ts';
import { directoryBackupStatus, listDirectoryBackups } from '../services/runtime/directory-backups.ts';

interface RuntimeRouteNeeds {
  version: string;
  config: {
    nodeEnv: string;
    port: number;
    embeddedDbPath: string;
    mediaStoragePath: string;
    avatarStoragePath: string;
    workbenchImportsPath: string;
  };
  /** The port the server listens on; the requested one before it does. */
  boundPort: () => number;
  network: NetworkProxyService;
  environment?: NodeJS.ProcessEnv;
}

/** Tells the diagnostics page about the running installation, and opens its log folder on the desktop. */
export function workbenchRuntimeRoutes(needs: RuntimeRouteNeeds): Router {
  const { version, config, boundPort, network, environment = process.env } = needs;
  const root = dataRoot(environment);
  const logDirectory = resolve(root, environment.LOG_DIRECTORY || '.data/logs');
  const canOpenLogs = config.nodeEnv !== 'production' && environment.DESKTOP_ACTIONS_ENABLED === 'true';

  const router = Router();
  router.get(
    '/runtime',
    asyncRoute(async (request, response) => {
      const { url, source } = network.resolve(ownerOf(request), 'whatsapp');
      const information: RuntimeInformation = {
        version,
        apiPort: boundPort(),
        requestedApiPort: config.port,
        ...webPorts(environment),
        proxy: `${proxyAddress(url)}（${networkSourceLabels[source]}）`,
        storage: {
          database: config.embeddedDbPath,
          media: config.mediaStoragePath,
          avatars: config.avatarStoragePath,
          imports: config.workbenchImportsPath,
        },
        logDirectory,
        canOpenLogs,
        backups: await listDirectoryBackups(root),
        backupStatus: await directoryBackupStatus(root),
      };
      response.json(information);
    }),
  );
  router.post(
    '/open-logs',
    asyncRoute(async (_request, response) => {
      if (!canOpenLogs) {
        response.status(403).json({ error: '当前未启用桌面目录操作，请使用下方路径。' });
        return;
      }
      await mkdir(logDirectory, { recursive: true });
      await openFolder(logDirectory, environment);
      response.status(204).end();
    }),
  );
  return router;
}

/** The record of an earlier launch may still lie there. */
function webPorts(environment: NodeJS.ProcessEnv): Pick<RuntimeInformation, 'webPort' | 'requestedWebPort'> {
  const record = readRuntimeSync(environment);
  if (record?.apiPid !== process.pid) return {};
  const { webPort, requestedWebPort } = record;
  return { ...(webPort && { webPort }), ...(requestedWebPort && { requestedWebPort }) };
}

/** Done when the system's file manager has started; it may outlive this process. */
async function openFolder(folder: string, environment: NodeJS.ProcessEnv): Promise<void> {
  const fileManagers: Partial<Record<NodeJS.Platform, string>> = { win32: 'explorer.exe', darwin: 'open' };
  const fileManager = spawn(fileManagers[process.platform] ?? 'xdg-open', [folder], {
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    env: environment,
  });
  await once(fileManager, 'spawn');
  fileManager.unref();
}
