import { type ResolvedValue, resolveValue } from './provenance.ts';

// How far it is by road: from the map service, else estimated between cities that are known here.

interface GeoPoint {
  lng: number;
  lat: number;
}

interface City extends GeoPoint {
  name: string;
}

/** Where a text names two, the first of this list counts. */
const CITY_COORDS: City[] = [
  { name: '桂林', lng: 110.29, lat: 25.274 },
  { name: '深圳', lng: 114.057, lat: 22.543 },
  { name: '广州', lng: 113.264, lat: 23.129 },
  { name: '上海', lng: 121.474, lat: 31.23 },
  { name: '宁波', lng: 121.55, lat: 29.874 },
  { name: '青岛', lng: 120.383, lat: 36.067 },
  { name: '天津', lng: 117.201, lat: 39.084 },
  { name: '厦门', lng: 118.089, lat: 24.479 },
  { name: '合肥', lng: 117.283, lat: 31.861 },
  { name: '德宏', lng: 98.585, lat: 24.437 },
  { name: '昆明', lng: 102.833, lat: 24.88 },
  { name: '义乌', lng: 120.075, lat: 29.307 },
];

const EARTH_RADIUS_KM = 6371;
/** Roads are longer than the straight line. */
const ROAD_FACTOR = 1.25;

export function findCity(place: string): City | null {
  return CITY_COORDS.find(({ name }) => place.includes(name)) ?? null;
}

export function haversineKm(from: GeoPoint, to: GeoPoint): number {
  const radians = (degrees: number) => (degrees * Math.PI) / 180;
  const halfSine = (degrees: number) => Math.sin(radians(degrees) / 2) ** 2;
  const h =
    halfSine(to.lat - from.lat) +
    Math.cos(radians(from.lat)) * Math.cos(radians(to.lat)) * halfSine(to.lng - from.lng);
  return 2 * EARTH_RADIUS_KM * Math.asin(Math.sqrt(h));
}

export function estimateRoadKm(from: GeoPoint, to: GeoPoint): number {
  return Math.round((haversineKm(from, to) * ROAD_FACTOR) / 10) * 10;
}

/** As map services answer: metres and seconds, as numbers or as texts. */
export interface RoutePayload {
  result?: { paths?: unknown; routes?: unknown };
}

export interface DrivingRoute {
  distanceKm: number;
  durationMinutes?: number;
}

export function parseRouteResponse(payload: RoutePayload | null | undefined): DrivingRoute | null {
  const first = firstOf(payload?.result?.paths) ?? firstOf(payload?.result?.routes);
  const metres = Number(first?.distance);
  if (!(Number.isFinite(metres) && metres > 0)) return null;
  const seconds = Number(first?.duration);
  return {
    distanceKm: Math.round(metres / 100) / 10,
    ...(Number.isFinite(seconds) && seconds > 0 && { durationMinutes: Math.round(seconds / 60) }),
  };
}

function firstOf(list: unknown): { distance?: unknown; duration?: unknown } | undefined {
  return Array.isArray(list) ? (list[0] ?? undefined) : undefined;
}

export function resolveDistance(input: {
  origin: string;
  destination: string;
  overrideKm?: number | null;
  apiPayload?: RoutePayload | null;
}): ResolvedValue {
  const { origin, destination, overrideKm, apiPayload } = input;
  const way = `${origin} → ${destination}`;
  const route = parseRouteResponse(apiPayload);
  const hours = route?.durationMinutes && `约 ${Math.round(route.durationMinutes / 60)} 小时`;
  const from = findCity(origin);
  const to = findCity(destination);
  return resolveValue(
    overrideKm,
    route && { value: route.distanceKm, source: 'api', note: `${way}，地图驾车路线${hours || ''}` },
    from &&
      to && {
        value: estimateRoadKm(from, to),
        source: 'builtin',
        note: `${way} 直线估算`,
        warning: '按直线距离 × 1.25 估算，实际里程以货代确认为准',
      },
  );
}
