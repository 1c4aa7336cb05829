/** The instant that a date-and-time field means, or null when it is empty. */
export function fromLocalDateTime(field: string): string | null {
  const time = new Date(field);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}
