/**
 * Reads full dates, written compactly or with hyphens, and gives undefined for other text.
 */
const BASIC = /^(\d{4})(\d{2})(\d{2})(?:T(\d{2})(\d{2})(\d{2})Z)?$/;
const EXTENDED = /^\d{4}-\d{2}(?:-\d{2}(?:T.+)?)?$/;

/** Nothing for dates without a year, which cards may have. */
export function parseDateValue(text: string | null): Date | undefined {
  const value = text?.trim() ?? "";
  const [, ...digits] = BASIC.exec(value) ?? [];
  if (digits.length > 0) {
    // Months count from 0 in Date.UTC: "19850412" gives 1985, 3, 12, with absent time parts as 0.
    const [year = 0, month = 1, day = 1, ...time] = digits.map((part) => Number(part ?? 0));
    return new Date(Date.UTC(year, month - 1, day, ...time));
  }
  const date = new Date(EXTENDED.test(value) ? value : Number.NaN);
  return Number.isFinite(date.getTime()) ? date : undefined;
}
