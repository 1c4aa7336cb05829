// "h23" and not "hour12: false", which writes midnight as 24:00.
const localDateTime = new Intl.DateTimeFormat('zh-CN', {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

/** "2025/3/18 08:31:07" in the time zone of this computer. */
export function formatLocalDateTime(instant: string): string {
  return localDateTime.format(new Date(instant));
}
