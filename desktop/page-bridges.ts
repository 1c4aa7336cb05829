import { dataChannels, dataProgressEvent, serverRestEvent } from '../shared/data-safety/data-bridge.ts';
import type { PageChannel } from './platform/platform.ts';

export const clipboardChannels = { hasFiles: 'clipboard:has-files', readFiles: 'clipboard:read-files' };

/** Runs in the page before its own code: the only two ways from there into the computer. */
export function exposePageBridges(channel: PageChannel): void {
  const operations = Object.entries(dataChannels).map(([name, path]) => [
    name,
    (input?: unknown) => channel.request(path, input),
  ]);
  channel.expose('vornData', {
    ...Object.fromEntries(operations),
    onProgress: (listener: (progress: unknown) => void) => channel.listen(dataProgressEvent, listener),
    onServerRest: (listener: (isResting: unknown) => void) => channel.listen(serverRestEvent, listener),
  });
  channel.expose('vornClipboard', {
    hasFiles: () => channel.requestNow(clipboardChannels.hasFiles),
    readFiles: () => channel.request(clipboardChannels.readFiles),
  });
}
