/**
 * Reads a page link that names a day, in words, as an ISO date or relative to today. The three
 * patterns are tried in that order, and each must cover the whole text, brackets included.
 * Relative words give null for year, month and day.
 */
export interface RoamDate {
  readonly format: "natural" | "iso" | "relative";
  readonly dateString: string;
  /** Null where only the day of writing would tell. */
  readonly parsed: Readonly<Record<"year" | "month" | "day", number | null>>;
}

const MONTHS = [
  "january",
  "february",
  "march",
  "april",
  "may",
  "june",
  "july",
  "august",
  "september",
  "october",
  "november",
  "december",
];
/**
 * Holds the day to 1 through 31, whatever the month. The alternatives need the group around them
 * in NATURAL.
 */
const DAY = "0?[1-9]|[12]\\d|3[01]";
const NATURAL = new RegExp(`^\\[\\[(${MONTHS.join("|")}) (${DAY})(?:st|nd|rd|th)?, (\\d{4})\\]\\]$`, "i");
const ISO = /^\[\[(\d{4})-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])\]\]$/;
const RELATIVE = /^\[\[(today|tomorrow|yesterday)\]\]$/i;

/** The day that a link such as "[[January 2nd, 2021]]" means. */
export function parseRoamDate(text: string): RoamDate | undefined {
  const [, monthName, naturalDay, naturalYear] = NATURAL.exec(text) ?? [];
  if (monthName) {
    // The pattern ignores case, so the name is lowered for the lookup. "[[March 3rd, 2021]]" finds
    // index 2, thus month 3, and its dateString is "March 3, 2021", without the ending.
    const month = MONTHS.indexOf(monthName.toLowerCase()) + 1;
    const dateString = `${monthName} ${naturalDay}, ${naturalYear}`;
    return {
      format: "natural",
      dateString,
      parsed: { year: Number(naturalYear), month, day: Number(naturalDay) },
    };
  }
  const [, year, month, day] = ISO.exec(text) ?? [];
  if (year) {
    const parsed = { year: Number(year), month: Number(month), day: Number(day) };
    return { format: "iso", dateString: `${year}-${month}-${day}`, parsed };
  }
  const [, expression] = RELATIVE.exec(text) ?? [];
  if (!expression) return undefined;
  return { format: "relative", dateString: expression, parsed: { year: null, month: null, day: null } };
}
