import type { AccessRow } from '../builders/access-world.ts';

export async function rows(): Promise<AccessRow[]> {
  return [['GET', '/workbench/data-health', undefined, 200, 200]];
}
