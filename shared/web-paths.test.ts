import { expect, test } from 'vitest';
import { withoutWebBase } from './web-paths.ts';

test.each([
  ['/quendral/api/health/ready?full=1', '/api/health/ready?full=1'],
  ['/quendral/', '/'],
  ['/quendral', '/'],
  ['/quendral?page=crm', '/?page=crm'],
  ['/quendrals/api', '/quendrals/api'],
  ['/api/quendral/x', '/api/quendral/x'],
])('%s is %s', (target, expected) => {
  expect(withoutWebBase(target)).toBe(expected);
});
