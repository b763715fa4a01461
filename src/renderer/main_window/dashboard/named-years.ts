/** A year in a row of bars. */
interface PlacedYear {
  /** Where its first bar begins, in pixels. */
  readonly start: number;
}

/** The years whose names have room beside each other, but at least the first and the last, whose name may begin earlier. */
export function pickNamedYears<Year extends PlacedYear>(
  years: readonly Year[],
  width: number,
  nameWidth: number,
): ReadonlySet<Year> {
  const first = years[0];
  const last = years.at(-1);
  if (!first || !last) return new Set();
  const end = Math.min(last.start, width - nameWidth);
  const named = [first];
  for (const year of years) {
    const isFree = year.start >= named.at(-1)!.start + nameWidth && year.start + nameWidth <= end;
    if (isFree) named.push(year);
  }
  return new Set([...named, last]);
}
