import { z } from 'zod';
import type { Rect, WindowOptions } from './platform/platform.ts';

const leastSize = { width: 1024, height: 700 };
const usualSize = { width: 1280, height: 860 };

const boundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

/** No larger than any display, since the window can be moved to each. */
export const minimumWindowSize = (workAreas: readonly Rect[]) => fitting(leastSize, workAreas);

/** Where the window opens: as it was left, if the user can still see and grasp it there. */
export function visibleWindowBounds(saved: unknown, workAreas: readonly Rect[]): WindowOptions['bounds'] {
  const usual = fitting(usualSize, workAreas.slice(0, 1));
  const { data } = boundsSchema.safeParse(saved);
  if (!data) return usual;
  const least = minimumWindowSize(workAreas);
  const bounds = {
    ...data,
    width: Math.max(data.width, least.width),
    height: Math.max(data.height, least.height),
  };
  const [area, other] = workAreas.filter((display) => reachesInto(display, bounds));
  if (!area) return usual;
  // Over two displays it may be larger than either.
  if (other) return bounds;
  const { x, width } = bounds.width > area.width ? area : bounds;
  const { y, height } = bounds.height > area.height ? area : bounds;
  return { x, y, width, height };
}

function fitting({ width, height }: typeof leastSize, workAreas: readonly Rect[]): typeof leastSize {
  return {
    width: Math.min(width, ...workAreas.map((area) => area.width)),
    height: Math.min(height, ...workAreas.map((area) => area.height)),
  };
}

function reachesInto(area: Rect, { x, y, width, height }: Rect): boolean {
  return (
    x + width > area.x + 100 &&
    x < area.x + area.width - 100 &&
    y + height > area.y + 80 &&
    y < area.y + area.height - 80
  );
}
