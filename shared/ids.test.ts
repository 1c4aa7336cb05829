import { expect, test } from 'vitest';
import { idSchema, instantSchema } from './ids.ts';

test.each([
  [idSchema, '3f2504e0-4f89-41d3-9a0c-0305e82c3301', true],
  [idSchema, '3F2504E0-4F89-01D3-0A0C-0305E82C3301', true],
  [idSchema, '3f2504e04f8941d39a0c0305e82c3301', false],
  [instantSchema, '2026-03-05T09:07:00Z', true],
  [instantSchema, '2026-03-05T09:07:00.123+08:00', true],
  [instantSchema, '2026-03-05T09:07Z', false],
  [instantSchema, '2026-03-05T09:07:00', false],
  [instantSchema, '2026-02-30T09:07:00Z', false],
  [instantSchema, '0001-01-01T00:00:00Z', true],
  [instantSchema, '0001-01-01T00:00:00+08:00', false],
  [instantSchema, '9999-12-31T23:59:59Z', true],
  [instantSchema, '9999-12-31T23:59:59-08:00', false],
])('%#: %s', (schema, value, valid) => {
  expect(schema.safeParse(value).success).toBe(valid);
});
