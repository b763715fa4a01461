/** Milliseconds since the epoch of a date, a number or a text that says either; null for all else. */
export function toEpochMs(value: unknown): number | null {
  const time = readTime(value);
  return Number.isFinite(time) ? time : null;
}

function readTime(value: unknown): number {
  if (value instanceof Date) return value.getTime();
  if (typeof value === "number") return value;
  if (typeof value !== "string") return Number.NaN;
  const number = value.trim() === "" ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : Date.parse(value);
}
