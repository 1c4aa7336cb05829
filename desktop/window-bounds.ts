import { z } from 'zod';
import type { Rect, WindowOptions } from './platform/platform.ts';

export const minimumWindowSize = { width: 1024, height: 700 };
const usualBounds = { width: 1280, height: 860 };

const boundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

/** Where the window opens: as it was left, if the user can still see and grasp it there. */
export function visibleWindowBounds(saved: unknown, workAreas: readonly Rect[]): WindowOptions['bounds'] {
  const { data } = boundsSchema.safeParse(saved);
  if (!data) return usualBounds;
  const bounds = {
    ...data,
    width: Math.max(data.width, minimumWindowSize.width),
    height: Math.max(data.height, minimumWindowSize.height),
  };
  return workAreas.some((area) => reachesInto(area, bounds)) ? bounds : usualBounds;
}

function reachesInto(area: Rect, { x, y, width, height }: Rect): boolean {
  return (
    x + width > area.x + 100 &&
    x < area.x + area.width - 100 &&
    y + height > area.y + 80 &&
    y < area.y + area.height - 80
  );
}
