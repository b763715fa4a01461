const dayFormat = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short", year: "numeric" });

const UNITS: Readonly<Record<string, string>> = {
  SECONDLY: "second",
  MINUTELY: "minute",
  HOURLY: "hour",
  DAILY: "day",
  WEEKLY: "week",
  MONTHLY: "month",
  YEARLY: "year",
};

const WEEKDAYS: Readonly<Record<string, string>> = {
  MO: "Monday",
  TU: "Tuesday",
  WE: "Wednesday",
  TH: "Thursday",
  FR: "Friday",
  SA: "Saturday",
  SU: "Sunday",
};

const ORDINALS: Readonly<Record<string, string>> = {
  "1": "first",
  "2": "second",
  "3": "third",
  "4": "fourth",
  "5": "fifth",
  "-1": "last",
  "-2": "last but one",
};

/** By these, a series may leave out some of the weekdays that it names. */
const NARROWER_RULES = ["BYMONTH", "BYMONTHDAY", "BYYEARDAY", "BYWEEKNO"];

type Rule = Readonly<Record<string, unknown>>;

/** "Every 2 weeks on Monday and Friday, until 1 Mar 2025", from the rule as calendars write it. */
export function describeRecurrence(rule: Rule): string {
  const unit = UNITS[String(rule.FREQ)];
  // Google's calendar of birthdays has a rule where there is only one day.
  if (!unit || Number(rule.COUNT) === 1) return "";
  const interval = Number(rule.INTERVAL ?? 1);
  const days = listDays(rule);
  return [
    interval > 1 ? `Every ${interval} ${unit}s` : `Every ${unit}`,
    days.length > 0 && ` on ${joinWords(days)}`,
    typeof rule.UNTIL === "string" && describeEnd(rule.UNTIL),
    Number(rule.COUNT) > 0 && `, ${rule.COUNT} times`,
  ]
    .filter(Boolean)
    .join("");
}

/** None where only some of them are meant, or some can't be told. */
function listDays(rule: Rule): readonly string[] {
  if (typeof rule.BYDAY !== "string" || NARROWER_RULES.some((name) => rule[name] !== undefined)) return [];
  const days = rule.BYDAY.split(",");
  const position = rule.BYSETPOS === undefined ? "" : String(rule.BYSETPOS);
  if (position && days.length > 1) return [];
  const names = days.map((day) => nameDay(position + day));
  return names.every((name) => name !== undefined) ? names : [];
}

/** "the second Tuesday" for "2TU". */
function nameDay(text: string): string | undefined {
  const [, ordinal = "", day = ""] = /^\+?(-?\d*)([A-Z]{2})$/.exec(text) ?? [];
  const name = WEEKDAYS[day];
  if (!ordinal || !name) return name;
  return ORDINALS[ordinal] && `the ${ORDINALS[ordinal]} ${name}`;
}

/** ", until 1 Mar 2025", from a day as calendars write it. */
export function describeEnd(until: string): string {
  const day = readLastDay(until);
  return day ? `, until ${dayFormat.format(day)}` : "";
}

/** The day here on which a series ends. Its calendar writes a day, or a moment such as "20250301T225959Z". */
export function readLastDay(until: string): Date | undefined {
  const written = /^(\d{4})-?(\d\d)-?(\d\d)(?:T(\d\d)(\d\d)\d\dZ)?/.exec(until);
  if (!written) return undefined;
  const [year = 0, month = 1, day, hour, minute] = written.slice(1).map(Number);
  const isMoment = written[4] !== undefined;
  const last = isMoment
    ? new Date(Date.UTC(year, month - 1, day, hour, minute))
    : new Date(year, month - 1, day);
  last.setHours(0, 0, 0, 0);
  return last;
}

const joinWords = (words: readonly string[]): string =>
  words.length < 2 ? words.join("") : `${words.slice(0, -1).join(", ")} and ${words.at(-1)}`;
