import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newDataRoot, startProgram } from '../../test/builders/api-process.ts';

test('the build for users runs on what Electron’s documentation promises', async () => {
  const root = newDataRoot();
  const { ended } = await startProgram('test/stand-ins/electron.ts', root);
  const { code, output } = await ended;
  expect(JSON.parse(output)).toEqual({
    client: '/quendral/',
    page: true,
    frame: { error: '拒绝访问' },
    otherWindow: { error: '拒绝访问' },
    ownLink: true,
    foreignLink: false,
    newWindow: { action: 'deny' },
    closed: { isShown: false, isOpen: true },
  });
  expect(code).toBe(0);
  expect(existsSync(join(root, '.data/workbench.lock'))).toBe(false);
});
