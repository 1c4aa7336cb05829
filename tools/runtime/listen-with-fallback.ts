import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { hasErrorCode } from '../error-code.ts';

const HIGHEST_PORT = 65_535;

/** Listens on the port or, when it is taken, on the next free one above; gives the port it got. */
export async function listenWithFallback(server: Server, port: number, host: string): Promise<number> {
  for (let candidate = port; ; candidate++) {
    try {
      server.listen(candidate, host);
      await once(server, 'listening');
      return (server.address() as AddressInfo).port;
    } catch (error) {
      // Windows answers EACCES for the ports that it keeps for virtual machines, often hundreds in a row.
      if (!hasErrorCode(error, 'EADDRINUSE', 'EACCES') || candidate >= HIGHEST_PORT) throw error;
    }
  }
}

/** The ports the desktop asks for. Any free port serves it, so an odd value counts as none. */
export function requestedPorts(environment: NodeJS.ProcessEnv): { apiPort: number; webPort: number } {
  return {
    apiPort: portOr(3200, environment.API_PORT ?? environment.PORT),
    webPort: portOr(5290, environment.WEB_PORT),
  };
}

function portOr(fallback: number, value = ''): number {
  const port = /^\d+$/.test(value.trim()) ? Number(value) : 0;
  return port >= 1 && port <= HIGHEST_PORT ? port : fallback;
}
