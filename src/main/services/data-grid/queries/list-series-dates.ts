import type { readRule } from "../../../../../shared/calendar/calendar-event.ts";
import { readLastDay } from "../../../../../shared/calendar/describe-recurrence.ts";
import { findNextDate } from "../../../../../shared/calendar/next-date.ts";

type Rule = ReturnType<typeof readRule>;

const WEEKDAYS = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];

/**
 * When a series begins between two times, as its rule tells. Of a rule that can't be told to the day, these are all days of
 * the weeks, months or years in which it comes.
 */
export function* listSeriesDates(first: Date, given: Rule, from: number, until: number): Generator<Date> {
  const rule = countByWeeks(given);
  const findPeriod = (day: Date) =>
    findNextDate(beginPeriod(first, rule), rule, beginPeriod(day, rule).getTime());
  const earliest = new Date(Math.max(from, first.getTime()));
  if (!findPeriod(earliest)) return;
  const end = Math.min(until, readLastDay(String(rule.UNTIL))?.setHours(24) ?? until);
  // Where its calendar lies, the first date may have been on another day.
  const isTold = isNamed(first, rule);
  let left = (isTold && Number(rule.COUNT)) || Number.POSITIVE_INFINITY;
  let day = left === Number.POSITIVE_INFINITY ? earliest : first;
  while (left > 0) {
    const period = findPeriod(day);
    if (!period) return;
    const date = new Date(Math.max(day.getTime(), period.getTime()));
    date.setHours(first.getHours(), first.getMinutes(), 0, 0);
    if (!(date.getTime() < end)) return;
    if (!isTold || isNamed(date, rule)) {
      left -= 1;
      if (date >= earliest) yield date;
    }
    day = new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1);
  }
}

/** Some calendars write "every day that is a workday". */
const countByWeeks = (rule: Rule): Rule =>
  rule.FREQ === "DAILY" && rule.BYDAY && Number(rule.INTERVAL ?? 1) === 1
    ? { ...rule, FREQ: "WEEKLY" }
    : rule;

/**
 * Most series come on the day on which they began. Others, such as those of each second Sunday in May, are only known to
 * come in a week, month or year, which then stands for its days.
 */
function beginPeriod(time: Date, rule: Rule): Date {
  const { FREQ, BYDAY, BYMONTH, WKST } = rule;
  const days = Object.keys(rule).filter((name) => name.startsWith("BY"));
  const hasOtherDays = days.some((name) => /[,-]/.test(String(rule[name])));
  if (!hasOtherDays && (FREQ === "WEEKLY" || BYDAY === undefined)) return time;
  const firstDay = WKST === "SU" ? 0 : 1;
  const day = FREQ === "WEEKLY" ? time.getDate() - ((time.getDay() + 7 - firstDay) % 7) : 1;
  const isOfYear = FREQ === "YEARLY" && !/^\d+$/.test(String(BYMONTH));
  return new Date(time.getFullYear(), isOfYear ? 0 : time.getMonth(), day);
}

function isNamed(day: Date, rule: Rule): boolean {
  if (rule.BYSETPOS === undefined || !isListed(day, rule)) return isListed(day, rule);
  // Of all such days in its month, only some are meant, such as the last one.
  const month = Array.from(
    { length: 31 },
    (_, index) => new Date(day.getFullYear(), day.getMonth(), index + 1),
  );
  const listed = month.filter((other) => other.getMonth() === day.getMonth() && isListed(other, rule));
  const place = listed.findIndex((other) => other.getDate() === day.getDate());
  return isAnyIn(rule.BYSETPOS, [`${place + 1}`, `${place - listed.length}`]);
}

function isListed(day: Date, { BYMONTH, BYMONTHDAY, BYDAY }: Rule): boolean {
  const month = day.getMonth() + 1;
  const date = day.getDate();
  const fromEnd = new Date(day.getFullYear(), month, 0).getDate() - date + 1;
  const weekday = WEEKDAYS[day.getDay()]!;
  return (
    isAnyIn(BYMONTH, [`${month}`]) &&
    isAnyIn(BYMONTHDAY, [`${date}`, `-${fromEnd}`]) &&
    // "2TU" is the second Tuesday of a month, "-1TU" the last one.
    isAnyIn(BYDAY, [weekday, `${Math.ceil(date / 7)}${weekday}`, `-${Math.ceil(fromEnd / 7)}${weekday}`])
  );
}

const isAnyIn = (list: unknown, names: readonly string[]): boolean =>
  list === undefined ||
  String(list)
    .split(",")
    .some((name) => names.includes(name.replace("+", "")));
