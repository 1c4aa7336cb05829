import type { AutoChatSettings } from '../../db/auto-chat/auto-chat-settings.ts';

type Hours = Pick<AutoChatSettings, 'activeHoursStart' | 'activeHoursEnd' | 'timezone'>;

const DAY_MS = 86_400_000;

/** From the first hour up to the second, also over midnight; the same hour twice means the whole day. */
export function withinActiveHours(
  { activeHoursStart, activeHoursEnd, timezone }: Hours,
  now: number,
): boolean {
  const hour = new Date(wallTime(timezone, now)).getUTCHours();
  if (activeHoursStart === activeHoursEnd) return true;
  return activeHoursStart < activeHoursEnd
    ? hour >= activeHoursStart && hour < activeHoursEnd
    : hour >= activeHoursStart || hour < activeHoursEnd;
}

/** When the day began that the zone has now, with the clock that it has now. */
export function startOfLocalDay(timezone: string, now: number): string {
  return new Date(now - (now % 1000) - (wallTime(timezone, now) % DAY_MS)).toISOString();
}

/** What clocks in the zone show, as the milliseconds that it would be in UTC. Sweden writes times as ISO does. */
const wallTime = (timeZone: string, now: number) =>
  Date.parse(`${new Date(now).toLocaleString('sv-SE', { timeZone })}Z`);
