import { localDate } from "../../core/logging/local-date.ts";

export type DateTimeFormat =
  "YYYY-MM-DD" | "YYYY-MM-DDT00:00:00Z" | "yyyy-MM-dd_HHmmss" | "yyyy-MM-dd @ HH:mm:ss";

export type TimeUnit = "seconds" | "minutes" | "hours" | "days" | "months" | "years";

/**
 * In the local time zone.
 * @uncalled For dates in a fixed form, beside what changes dates.
 */
export function formatDateTime(date: Date, format: DateTimeFormat): string {
  const day = localDate(date);
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) =>
    String(part).padStart(2, "0"),
  );
  switch (format) {
    case "YYYY-MM-DD":
      return day;
    case "YYYY-MM-DDT00:00:00Z":
      return `${day}T00:00:00Z`;
    case "yyyy-MM-dd_HHmmss":
      return `${day}_${time.join("")}`;
    case "yyyy-MM-dd @ HH:mm:ss":
      return `${day} @ ${time.join(":")}`;
    default:
      throw new Error(`Invalid format: ${format}`);
  }
}

/** The date that lies so much later, or earlier, on the local calendar. What overflows a month runs into the next. */
export function changeDateTimeByUnit(date: Date, unit: TimeUnit, amount: number): Date {
  const changed = new Date(date);
  switch (unit) {
    case "seconds":
      changed.setSeconds(date.getSeconds() + amount);
      break;
    case "minutes":
      changed.setMinutes(date.getMinutes() + amount);
      break;
    case "hours":
      changed.setHours(date.getHours() + amount);
      break;
    case "days":
      changed.setDate(date.getDate() + amount);
      break;
    case "months":
      changed.setMonth(date.getMonth() + amount);
      break;
    case "years":
      changed.setFullYear(date.getFullYear() + amount);
      break;
    default:
      throw new Error(`Invalid change type: ${unit}`);
  }
  return changed;
}

export function changeDateTime(date: Date, amounts: Partial<Record<TimeUnit, number>>): Date {
  return Object.entries(amounts).reduce(
    (changed, [unit, amount]) => changeDateTimeByUnit(changed, unit as TimeUnit, amount),
    date,
  );
}
