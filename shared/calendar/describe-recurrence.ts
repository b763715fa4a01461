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

/** "Every 2 weeks on Monday and Friday, until 1 Mar 2025", from the rule as calendars write it. */
export function describeRecurrence(rule: Readonly<Record<string, unknown>>): string {
  const unit = UNITS[String(rule.FREQ)];
  // Google's calendar of birthdays has a rule where there is only one day.
  if (!unit || Number(rule.COUNT) === 1) return "";
  const interval = Number(rule.INTERVAL ?? 1);
  const days = typeof rule.BYDAY === "string" ? rule.BYDAY.split(",").flatMap(nameDay) : [];
  return [
    interval > 1 ? `Every ${interval} ${unit}s` : `Every ${unit}`,
    days.length > 0 && ` on ${joinWords(days)}`,
    typeof rule.UNTIL === "string" && describeEnd(rule.UNTIL),
    Number(rule.COUNT) > 0 && `, ${rule.COUNT} times`,
  ]
    .filter(Boolean)
    .join("");
}

function nameDay(text: string): string | [] {
  const [, ordinal = "", day = ""] = /^\+?(-?\d*)([A-Z]{2})$/.exec(text) ?? [];
  const name = WEEKDAYS[day];
  if (!name) return [];
  return ORDINALS[ordinal] ? `the ${ORDINALS[ordinal]} ${name}` : name;
}

/** ", until 1 Mar 2025", from a day as calendars write it. */
export function describeEnd(until: string): string {
  const [, year, month, day] = /^(\d{4})-?(\d\d)-?(\d\d)/.exec(until) ?? [];
  return year ? `, until ${dayFormat.format(new Date(Number(year), Number(month) - 1, Number(day)))}` : "";
}

const joinWords = (words: readonly string[]): string =>
  words.length < 2 ? words.join("") : `${words.slice(0, -1).join(", ")} and ${words.at(-1)}`;
