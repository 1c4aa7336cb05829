import { expect, test, vi } from 'vitest';
import { historyTimeZone } from '../server/services/history/import/export-time.ts';
import { ownTimeZone } from './own-time-zone.ts';
import { freightToday } from './pricing/freight-validity.ts';

test.each(['Etc/Unknown', 'Nowhere/City', 'Asia/Shanghai'])(
  'a machine in "%s" has its day and reads chats',
  (zone) => {
    vi.stubEnv('TZ', zone);
    try {
      expect(freightToday(new Date('2026-01-05T12:00:00Z'))).toBe('2026-01-05');
      expect(historyTimeZone(ownTimeZone())).toBeDefined();
    } finally {
      vi.unstubAllEnvs();
    }
  },
);
