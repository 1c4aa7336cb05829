import { z } from 'zod';
import type { Rect, WindowOptions } from './platform/platform.ts';

const leastSize = { width: 1024, height: 700 };
const usualSize = { width: 1280, height: 860 };

const boundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });

export const minimumWindowSize = (workAreas: readonly Rect[]) => fitting(leastSize, workAreas);

/** Where the window opens: as it was left, if the user can still see and grasp it there. */
export function visibleWindowBounds(saved: unknown, workAreas: readonly Rect[]): WindowOptions['bounds'] {
  const usual = fitting(usualSize, workAreas);
  const { data } = boundsSchema.safeParse(saved);
  if (!data) return usual;
  const least = minimumWindowSize(workAreas);
  const bounds = {
    ...data,
    width: Math.max(data.width, least.width),
    height: Math.max(data.height, least.height),
  };
  const seenIn = (area: Rect) => seenPart(area, bounds);
  const [area] = workAreas.toSorted((one, other) => seenIn(other) - seenIn(one));
  if (!area || seenIn(area) === 0) return usual;
  // It may have been left on a larger display.
  const { x, width } = bounds.width > area.width ? area : bounds;
  const { y, height } = bounds.height > area.height ? area : bounds;
  return { x, y, width, height };
}

/** No larger than any display, since the window can be moved to each. */
function fitting({ width, height }: typeof leastSize, workAreas: readonly Rect[]): typeof leastSize {
  return {
    width: Math.min(width, ...workAreas.map((area) => area.width)),
    height: Math.min(height, ...workAreas.map((area) => area.height)),
  };
}

/** In square pixels; nothing if it is too little to grasp. */
function seenPart(area: Rect, { x, y, width, height }: Rect): number {
  const across = Math.min(x + width, area.x + area.width) - Math.max(x, area.x);
  const down = Math.min(y + height, area.y + area.height) - Math.max(y, area.y);
  return across > 100 && down > 80 ? across * down : 0;
}
