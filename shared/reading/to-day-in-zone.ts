const TO_THE_SECOND = {
  year: "numeric",
  month: "numeric",
  day: "numeric",
  hour: "numeric",
  minute: "numeric",
  second: "numeric",
} as const;

const formats = new Map<string, Intl.DateTimeFormat>();

/** The local time that reads as this one does where it was written: its day doesn't depend on the reader. */
export function toDayInZone(time: number, timeZone: unknown): number {
  if (typeof timeZone !== "string") return time;
  try {
    return Date.parse(findFormat(timeZone).format(time));
  } catch {
    // A zone that this computer doesn't know.
    return time;
  }
}

/** To make one takes much longer than to use it. */
function findFormat(timeZone: string): Intl.DateTimeFormat {
  const known = formats.get(timeZone);
  if (known) return known;
  const format = new Intl.DateTimeFormat("en-US", { ...TO_THE_SECOND, timeZone });
  formats.set(timeZone, format);
  return format;
}
