import type { AccessRow } from '../builders/access-world.ts';

/** Everybody has their own. */
export async function rows(): Promise<AccessRow[]> {
  return [
    ['GET', '/workbench/settings', undefined, 200, 200],
    ['PATCH', '/workbench/settings/appearance', { theme: 'light' }, 200, 200],
    ['GET', '/workbench/runtime', undefined, 200, 200],
    ['GET', '/workbench/updates', undefined, 200, 200],
    ['POST', '/workbench/updates/check', undefined, 200, 200],
    ['GET', '/network', undefined, 200, 200],
    ['PUT', '/network', { proxyUrl: '' }, 200, 200],
    ['POST', '/network/test', {}, 200, 200],
  ];
}
