import type { RouteDistance } from '../../../shared/pricing/freight-settings.ts';
import { resolveDistance } from '../../../shared/pricing/sources/distance.ts';
import type { GeoPoint, PricingSources } from './pricing-sources.ts';

/** From the map service, else estimated between cities that are known here. A distance is never a failure. */
export async function lookUpRoute(
  sources: PricingSources,
  origin: string,
  destination: string,
): Promise<RouteDistance> {
  const [from, to] = await Promise.all([sources.geocode(origin), sources.geocode(destination)]);
  const route = from && to && (await drivingRoute(sources, from, to));
  if (route) return { ...route, source: 'automatic', provider: '高德地图' };
  const { value: distanceKm } = resolveDistance({ origin, destination });
  if (!distanceKm) return { source: 'missing', distanceKm: null };
  const reason = sources.mapEnabled ? '高德路线暂未获取' : '未配高德 Key';
  return {
    source: 'estimate',
    distanceKm,
    provider: '离线估算',
    warning: `${reason}，误差可能 20% 以上；按直线距离 × 1.25 估算，实际里程以货代确认为准`,
  };
}

export function drivingRoute(sources: PricingSources, from: GeoPoint, to: GeoPoint) {
  const [origin, destination] = [from, to].map(({ lng, lat }) => `${lng},${lat}`);
  return sources.route(`${origin}`, `${destination}`);
}
