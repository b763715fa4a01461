const DAY_NAMES = ["sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday"];

/** Cron expressions for common schedules. Which zone their times are meant in is up to the task. */
export const cronBuilders = {
  dailyAt: (hour: number, minute = 0) => `${minute} ${hour} * * *`,
  hourlyAt: (minute: number) => `${minute} * * * *`,
  /** Takes days by name, by the first three letters of it, or by number from Sunday, 0, on. */
  onDaysAt: (days: readonly (string | number)[], hour: number, minute = 0) =>
    `${minute} ${hour} * * ${days.map(dayNumber).join(",")}`,
  everyNMinutes: (n: number) => (n > 1 ? `*/${n} * * * *` : "* * * * *"),
  everyNHours: (n: number) => (n > 1 ? `0 */${n} * * *` : "0 * * * *"),
  weekdaysAt: (hour: number, minute = 0) => `${minute} ${hour} * * 1-5`,
  weekendAt: (hour: number, minute = 0) => cronBuilders.onDaysAt(["saturday", "sunday"], hour, minute),
  monthlyAt: (day: number, hour: number, minute = 0) => `${minute} ${hour} ${day} * *`,
} as const;

function dayNumber(day: string | number): number {
  if (typeof day === "number") return day;
  const name = day.trim().toLowerCase();
  const number = DAY_NAMES.findIndex((known) => known === name || known.slice(0, 3) === name);
  if (number < 0) throw new Error(`Unknown day: ${day}`);
  return number;
}
