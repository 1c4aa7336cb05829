import { createRequire } from 'node:module';
import { expect, test, vi } from 'vitest';

test('the keys of a session never reach the console', async () => {
  const printed = [vi.spyOn(console, 'info'), vi.spyOn(console, 'warn'), vi.spyOn(console, 'log')];
  await import('./library.ts');
  const { SessionRecord } = createRequire(import.meta.resolve('baileys'))('libsignal');
  const session = { indexInfo: { closed: -1 }, currentRatchet: { rootKey: Buffer.from('a secret') } };
  const record = new SessionRecord();
  record.closeSession(session);
  record.closeSession(session);
  record.openSession(session);
  expect(session.indexInfo.closed).toBe(-1);
  for (const print of printed) expect(print).not.toHaveBeenCalled();
});
