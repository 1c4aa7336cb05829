/** What a date-and-time field shows for an instant, in the time zone of this computer. */
export function toLocalDateTime(instant: string | null): string {
  const time = new Date(instant ?? '');
  if (Number.isNaN(time.getTime())) return '';
  const two = (part: number) => String(part).padStart(2, '0');
  const day = `${time.getFullYear()}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;
  return `${day}T${two(time.getHours())}:${two(time.getMinutes())}`;
}

/** The instant that a date-and-time field means, or null when it is empty. */
export function fromLocalDateTime(field: string): string | null {
  const time = new Date(field);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}
