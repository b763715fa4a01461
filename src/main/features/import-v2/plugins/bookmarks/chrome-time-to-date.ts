/** The browser counts from 1601. */
const WINDOWS_TO_UNIX_EPOCH_MICROSECONDS = 11_644_473_600_000_000n;
const MICROSECONDS_PER_MILLISECOND = 1000n;
/** The last moment of the year 9999. Later ones can't be written everywhere. */
const MAX_DATE_MILLISECONDS = 253_402_300_799_999n;
/** No time within the bound has more digits, and numbers of any length take long to compute. */
const WHOLE_NUMBER = /^-?\d{1,20}$/;

/** The moment of a timestamp as the browser writes it; undefined for none, and for what is no time. */
export function chromeTimeToDate(value: string | number | null | undefined): Date | undefined {
  const text = String(value ?? "");
  if (text === "0" || !WHOLE_NUMBER.test(text)) return undefined;
  const milliseconds = (BigInt(text) - WINDOWS_TO_UNIX_EPOCH_MICROSECONDS) / MICROSECONDS_PER_MILLISECOND;
  const isWithinBound = milliseconds <= MAX_DATE_MILLISECONDS && milliseconds >= -MAX_DATE_MILLISECONDS;
  return isWithinBound ? new Date(Number(milliseconds)) : undefined;
}
