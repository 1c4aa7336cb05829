import type { DataSourceTest, SourceKind } from '../../../shared/pricing/freight-settings.ts';
import type { PricingSources } from './pricing-sources.ts';
import { drivingRoute } from './route-distance.ts';

type Probe = DataSourceTest['results'][number];

/** Asks a service for something that it surely knows. */
export async function testDataSource(sources: PricingSources, kind: SourceKind): Promise<DataSourceTest> {
  if (kind === 'hsciq') {
    return { results: [(await probe('tariff', () => sources.lookupByCode('9617001900'))).result] };
  }
  const places = await probe('geocode', async () => {
    const from = await sources.geocode('桂林市');
    const to = await sources.geocode('深圳市盐田港');
    return from && to && { from, to };
  });
  const { found } = places;
  const route = await probe('route', async () => found && drivingRoute(sources, found.from, found.to));
  return { results: [places.result, route.result] };
}

async function probe<Found>(kind: Probe['kind'], ask: () => Promise<Found | null>) {
  const startedAt = performance.now();
  const found = await ask();
  const ok = found !== null;
  const message = ok ? 'OK' : '连接失败，请检查 Key、服务权限、额度或网络';
  const result: Probe = { kind, ok, elapsedMs: Math.round(performance.now() - startedAt), message };
  return { found, result };
}
