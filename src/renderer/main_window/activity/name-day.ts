/**
 * Turns a timestamp into the name of its day in the user's language, relative for today and
 * yesterday and as a date for others.
 */
const relative = new Intl.RelativeTimeFormat(undefined, { numeric: "auto" });
const dayOfWeek = new Intl.DateTimeFormat(undefined, { weekday: "long", day: "numeric", month: "long" });
const dayOfYear = new Intl.DateTimeFormat(undefined, { dateStyle: "long" });

/** "Today", "Yesterday", "Monday, 2 June", "3 March 2021". */
export function nameDay(time: number, now = new Date()): string {
  const date = new Date(time);
  for (const daysAgo of [0, 1]) {
    // Calendar parts are used instead of taking off 24 hours, as a day can have 23 or 25 when the
    // clocks change. On 1 March, day 0 becomes the last day of February.
    const day = new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysAgo);
    if (day.toDateString() === date.toDateString()) return capitalize(relative.format(-daysAgo, "day"));
  }
  return (date.getFullYear() === now.getFullYear() ? dayOfWeek : dayOfYear).format(date);
}

const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
