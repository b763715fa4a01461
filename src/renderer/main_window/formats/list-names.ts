const SHOWN_NAMES = 3;

/** "“a.txt”, “b.txt”, “c.txt”, and 4 more". There may be more of them than names are given. */
export function listNames(
  names: readonly string[],
  mostShown = SHOWN_NAMES,
  count: number = names.length,
): string {
  const shown = names.slice(0, mostShown).map((name) => `“${name}”`);
  const more = count - shown.length;
  return new Intl.ListFormat().format(more > 0 ? [...shown, `${more} more`] : shown);
}
