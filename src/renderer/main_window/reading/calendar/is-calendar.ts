/** Whether a block is a calendar, by its metadata. */
export function isCalendar({ shape }: Readonly<Record<string, unknown>>): boolean {
  return Array.isArray(shape) && shape[0] === "calendar" && shape[1] === "container";
}
