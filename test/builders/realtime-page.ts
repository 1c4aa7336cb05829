import { io, type Socket } from 'socket.io-client';
import { onTestFinished } from 'vitest';

/** The real-time connection of a page at the address, open until the running test ends. */
export function openPage(
  url: string,
  headers: Record<string, string>,
  transports = ['polling', 'websocket'],
): Socket {
  const page = io(url, { path: '/quendral/socket.io', extraHeaders: headers, transports, forceNew: true });
  onTestFinished(() => {
    page.disconnect();
  });
  return page;
}

/** What comes with the page's next event of that name. */
export function nextEvent(page: Socket, name: string): Promise<unknown> {
  return new Promise((resolve) => page.once(name, resolve));
}
