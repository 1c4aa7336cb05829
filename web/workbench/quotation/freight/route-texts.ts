import type { RouteDistance } from '../../../../shared/pricing/freight-settings.ts';
import { detectRegion, REGION_FACTORS } from '../../../../shared/pricing/sources/region.ts';
import { formatGrouped } from '../../../../shared/rounding.ts';

/** How far it is, and who says so. */
export function routeDistanceText(route: RouteDistance | undefined): { text: string; warning?: string } {
  if (!route || route.distanceKm === null) return { text: '未获取到里程，请手动填写' };
  const distance = `${formatGrouped(route.distanceKm, 2, 0)} km`;
  switch (route.source) {
    case 'manual':
      return { text: route.remembered ? `${distance}（上次你确认过的线路）` : `手动填写 · ${distance}` };
    case 'estimate':
      return { text: `${distance}（估算）`, warning: route.warning ?? '离线估算，误差可能 20% 以上' };
    default: {
      const { durationMinutes } = route;
      const hours = durationMinutes ? ` · 驾车约 ${formatGrouped(durationMinutes / 60, 1)} 小时` : '';
      return { text: `${distance}（高德地图）${hours}` };
    }
  }
}

/** What the address alone tells of the way there. */
export function addressRouteNotes(address: string): { label: string; text: string }[] {
  const { factor } = REGION_FACTORS.边境口岸;
  return [
    ...(detectRegion(address) === '边境口岸'
      ? [
          {
            label: '边境口岸',
            text: `边境口岸，通行与等候时间可能加价，参考系数 ${factor}；此处仅说明，不重复加价`,
          },
        ]
      : []),
    ...(/保税仓|保税区/.test(address)
      ? [{ label: '保税仓 / 保税区', text: '保税仓需确认是否需要报关单与舱单' }]
      : []),
  ];
}
