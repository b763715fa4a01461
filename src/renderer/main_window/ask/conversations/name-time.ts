/**
 * Names the stretch of time under which a list puts something, in the language of the system.
 */
const relative = new Intl.RelativeTimeFormat(undefined, { numeric: "auto" });
const month = new Intl.DateTimeFormat(undefined, { month: "long" });
const monthOfYear = new Intl.DateTimeFormat(undefined, { month: "long", year: "numeric" });

const THIS_WEEK_DAYS = 7;
const DAY_MS = 86_400_000;

/** "Today", "Yesterday", "Last 7 days", "March", "March 2024": under what a list shows something of that time. */
export function nameTime(time: number, now = new Date()): string {
  // Counts from the last local midnight, rounded up. On 10 March, 4 March at 20:00 is 5.2 days
  // before it, so 6: "Last 7 days". A day earlier gives 7, and so "March". Anything since
  // midnight, even in the future, is 0.
  const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate());
  const days = Math.max(0, Math.ceil((midnight.getTime() - time) / DAY_MS));
  if (days < 2) return capitalize(relative.format(-days, "day"));
  if (days < THIS_WEEK_DAYS) return "Last 7 days";
  const date = new Date(time);
  return (date.getFullYear() === now.getFullYear() ? month : monthOfYear).format(date);
}

const capitalize = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);
