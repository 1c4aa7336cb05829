import { expect, test } from 'vitest';
import { parseRouteResponse, type RoutePayload, resolveDistance } from './distance.ts';
import { resolveValue } from './provenance.ts';
import { adjustByRegion, detectRegion } from './region.ts';

test('what the user typed goes before a service, and that before an estimate', () => {
  const service = { value: 2, source: 'api' } as const;
  const builtin = { value: 3, source: 'builtin' } as const;
  expect(resolveValue(0, service, builtin)).toMatchObject({ value: 0, source: 'override' });
  expect(resolveValue(null, service, builtin)).toBe(service);
  expect(resolveValue(undefined, null, builtin)).toBe(builtin);
  expect(resolveValue(undefined, null, null)).toEqual({
    source: 'missing',
    warning: '缺少该参数，报价可能不准确',
  });
});

test.each([
  ['桂林', '深圳', 610],
  ['上海港', '深圳市盐田港', 1520],
  // The first of our list counts.
  ['桂林', '广州深圳', 610],
  ['上海', '上海港', 0],
  ['上海', '汉堡', undefined],
])('from %s to %s by road', (origin, destination, value) => {
  expect(resolveDistance({ origin, destination }).value).toBe(value);
});

test('a route of the map service says how long it takes', () => {
  const apiPayload = { result: { paths: [], routes: [{ distance: '45678', duration: 3590 }] } };
  expect(parseRouteResponse(apiPayload)).toEqual({ distanceKm: 45.7, durationMinutes: 60 });
  expect(resolveDistance({ origin: 'A', destination: 'B', apiPayload })).toEqual({
    value: 45.7,
    source: 'api',
    note: 'A → B，地图驾车路线约 1 小时',
  });
});

test.each<RoutePayload | null>([
  null,
  {},
  { result: { paths: 'none' } },
  { result: { paths: [null] } },
  { result: { paths: [{ distance: 0 }] } },
  { result: { paths: [{ distance: 'abc' }] } },
])('the answer %j is no route', (payload) => {
  expect(parseRouteResponse(payload)).toBeNull();
});

test.each([
  ['云南瑞丽', '边境口岸', 130],
  ['内蒙古呼和浩特', '华北', 100],
  ['新疆乌鲁木齐', '西北', 135],
  ['深圳', null, 100],
  [' ', null, 100],
])('the region of "%s" is %s', (address, region, price) => {
  expect(detectRegion(address)).toBe(region);
  expect(adjustByRegion(100, address).adjustedUnitPrice).toBe(price);
});
