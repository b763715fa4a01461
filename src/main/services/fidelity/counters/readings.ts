/**
 * Judges and counts values of unknown type without throwing on odd ones. Null and undefined are
 * absent, also as elements of a list, and what is no list has no elements.
 */
export const isPresent = (value: unknown): boolean => value !== undefined && value !== null;

/**
 * A text of blanks isn't filled, while 0 and false are.
 */
export const isFilled = (value: unknown): boolean =>
  typeof value === "string" ? value.trim() !== "" : isPresent(value);

export function listElements(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value.filter(isPresent) : [];
}

export const countElements = (value: unknown): number => listElements(value).length;

/** Importers write some lists as JSON texts. */
export function countWritten(value: unknown): number {
  // The text '[{"at":5},{"at":9}]' counts 2; a broken text counts 0, and so does JSON that is no
  // list.
  if (typeof value !== "string") return countElements(value);
  try {
    return countElements(JSON.parse(value));
  } catch {
    return 0;
  }
}

export function toCount(value: unknown): number {
  // "2.9" gives 2, while "many", undefined and Infinity give 0, so that one bad value can't turn a
  // whole sum into NaN.
  const count = Math.trunc(Number(value));
  return Number.isFinite(count) ? count : 0;
}
