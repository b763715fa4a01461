import { toDayInZone } from "../reading/to-day-in-zone.ts";
import { readLastDay } from "./describe-recurrence.ts";

type Rule = Readonly<Record<string, unknown>>;

interface Series {
  readonly start: Date;
  /** Where its weekdays and days of a month are meant. None for whole days. */
  readonly timeZone: unknown;
  /** As calendars write it: "YEARLY" for `FREQ`. */
  readonly rule: Rule;
}

const DAY_MS = 24 * 60 * 60 * 1000;
const WEEKDAYS = ["SU", "MO", "TU", "WE", "TH", "FR", "SA"];
/** More than passes between two leap days, even where only each tenth year counts. */
const LONGEST_SEARCH_DAYS = 100 * 366;

/** Number the days, weeks, months or years, of which a series may leave out some. */
const NUMBERS: Readonly<Record<string, (day: Date, rule: Rule) => number>> = {
  DAILY: (day) => day.getTime() / DAY_MS,
  // The first day of 1970 was a Thursday.
  WEEKLY: (day, { WKST = "MO" }) =>
    Math.floor((day.getTime() / DAY_MS + 4 - WEEKDAYS.indexOf(String(WKST))) / 7),
  MONTHLY: (day) => day.getUTCFullYear() * 12 + day.getUTCMonth(),
  YEARLY: (day) => day.getUTCFullYear(),
};

/**
 * When a series begins from one time up to another. If its first date doesn't fit its rule, which then can't be told to the
 * day, these are all days of the weeks, months or years in which it comes.
 */
export function* listSeriesDates(
  { start, timeZone, rule }: Series,
  from: number,
  until = Number.POSITIVE_INFINITY,
): Generator<Date, undefined> {
  const numberOf = NUMBERS[String(rule.FREQ)];
  if (!numberOf) return;
  // By how much clocks there are ahead of those here.
  const findLead = (time: Date) => toDayInZone(time.getTime(), timeZone) - time.getTime();
  const lead = findLead(start);
  const written = new Date(start.getTime() + lead);
  // In UTC, all days are equally long.
  const first = new Date(Date.UTC(written.getFullYear(), written.getMonth(), written.getDate()));
  const isNamed = findNamedDays(rule, first);
  const isTold = isNamed(first);
  const firstNumber = numberOf(first, rule);
  const interval = Number(rule.INTERVAL) || 1;
  const most = Number(rule.COUNT) || Number.POSITIVE_INFINITY;
  const end = Math.min(until, readLastDay(String(rule.UNTIL))?.setHours(24) ?? until);
  const passedDays = Math.max(Math.floor((from - start.getTime()) / DAY_MS), 0);
  const lastDays = Math.min((end - start.getTime()) / DAY_MS + 1, passedDays + LONGEST_SEARCH_DAYS);
  let found = 0;
  // To count the dates, one has to begin with the first.
  for (let days = most === Number.POSITIVE_INFINITY ? passedDays : 0; days < lastDays; days += 1) {
    const day = new Date(first.getTime() + days * DAY_MS);
    const passed = numberOf(day, rule) - firstNumber;
    if ((isTold ? found : passed / interval) >= most) return;
    if (passed % interval !== 0 || (isTold && !isNamed(day))) continue;
    found += 1;
    const date = new Date(start);
    date.setDate(date.getDate() + days);
    // They may change on other days than those here.
    date.setTime(date.getTime() + lead - findLead(date));
    if (date.getTime() >= from && date.getTime() < end) yield date;
  }
}

/** Where a rule names no days, they are as the first one. */
function findNamedDays({ FREQ, BYSETPOS, ...rule }: Rule, first: Date): (day: Date) => boolean {
  const isOfMonth = FREQ === "MONTHLY" || FREQ === "YEARLY";
  const months = listOf(rule.BYMONTH ?? (FREQ === "YEARLY" ? first.getUTCMonth() + 1 : undefined));
  const dates = listOf(rule.BYMONTHDAY ?? (isOfMonth && !rule.BYDAY ? first.getUTCDate() : undefined));
  const weekdays = listOf(rule.BYDAY ?? (FREQ === "WEEKLY" ? WEEKDAYS[first.getUTCDay()] : undefined));
  const places = listOf(BYSETPOS);
  const isListed = (day: Date): boolean => {
    const weekday = WEEKDAYS[day.getUTCDay()]!;
    const ofWeekday = weekdays?.filter((name) => name.endsWith(weekday));
    if (ofWeekday?.length === 0 || !isAnyIn(months, `${day.getUTCMonth() + 1}`)) return false;
    const date = day.getUTCDate();
    const fromEnd = lengthOfMonth(day) - date + 1;
    return (
      isAnyIn(dates, `${date}`, `-${fromEnd}`) &&
      // "2TU" is the second Tuesday of a month, "-1TU" the last one.
      isAnyIn(ofWeekday, weekday, `${Math.ceil(date / 7)}${weekday}`, `-${Math.ceil(fromEnd / 7)}${weekday}`)
    );
  };
  if (!places) return isListed;
  // Of all such days in its month, only some are meant, such as the last one.
  return (day) => {
    const month = Array.from({ length: lengthOfMonth(day) }, (_, index) =>
      new Date(day).setUTCDate(index + 1),
    );
    const listed = month.filter((other) => isListed(new Date(other)));
    const place = listed.indexOf(day.getTime());
    return place >= 0 && isAnyIn(places, `${place + 1}`, `${place - listed.length}`);
  };
}

const lengthOfMonth = (day: Date): number =>
  new Date(Date.UTC(day.getUTCFullYear(), day.getUTCMonth() + 1, 0)).getUTCDate();

const listOf = (names: unknown): readonly string[] | undefined =>
  names === undefined ? undefined : String(names).replaceAll("+", "").split(",");

const isAnyIn = (list: readonly string[] | undefined, ...names: readonly string[]): boolean =>
  !list || names.some((name) => list.includes(name));
