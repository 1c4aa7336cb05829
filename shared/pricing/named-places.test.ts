import { expect, test } from 'vitest';
import { loadingPortOf } from './named-places.ts';
import { type LandedQuoteInput, landedQuoteRequestSchema } from './quote-request.ts';

const bySea = (originPort: string) => ({ incoterm: 'CIF', ocean: { originPort } }) as const;

test.each<[Partial<LandedQuoteInput>[], Parameters<typeof loadingPortOf>[1], string]>([
  [[bySea('Ningbo'), bySea('ningbo ')], {}, 'Ningbo'],
  [[bySea('Ningbo'), bySea('Qingdao')], {}, 'Ningbo / Qingdao'],
  [[{ incoterm: 'CIF' }], {}, 'Shanghai'],
  [[{ incoterm: 'FOB' }], { loadingPort: 'Ningbo', destination: 'Callao' }, 'Ningbo'],
  [[{ incoterm: 'FOB', freight: { destination: 'Ningbo' } }], {}, 'Ningbo'],
])('a quotation priced for %j names the port that it is priced for', (requests, given, port) => {
  const full = requests.map((request) => landedQuoteRequestSchema.parse({ qty: 1, ...request }));
  expect(loadingPortOf(full, given, 'Shanghai')).toBe(port);
});
