const HOUR_MS = 3_600_000;
/** From which workbooks count the days. */
const FIRST_DAY_MS = Date.UTC(1899, 11, 30);
const MIDNIGHT = "00:00:00";
/** Excel calculates with more digits than it shows. */
const SHOWN_DIGITS = 15;

/** A number is a text already, as `writeNumber` gives it. */
export function writeCell(value: string | boolean | Date | null): string {
  if (value instanceof Date) return writeDate(value);
  return String(value ?? "").replace(/\s*\n\s*/g, " ");
}

/** Whole numbers can be longer than JavaScript's, such as those of accounts. */
export function writeNumber(text: string): string {
  return /^-?\d+$/.test(text) ? text : String(Number(Number(text).toPrecision(SHOWN_DIGITS)));
}

/** In the time zone of the workbook, which is none. */
function writeDate(date: Date): string {
  const seconds = new Date(Math.round(date.getTime() / 1000) * 1000);
  const [day = "", time = ""] = seconds.toISOString().split(/[T.]/);
  const shownTime = time.replace(/:00$/, "");
  const year = seconds.getUTCFullYear();
  // A time without a day, or how long something took.
  if (year < 1900 || (year === 1900 && time !== MIDNIGHT)) {
    const hours = Math.floor((seconds.getTime() - FIRST_DAY_MS) / HOUR_MS);
    return hours + shownTime.slice(2);
  }
  return time === MIDNIGHT ? day : `${day} ${shownTime}`;
}
