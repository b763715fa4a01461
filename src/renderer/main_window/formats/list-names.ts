const SHOWN_NAMES = 3;

/** "“a.txt”, “b.txt”, “c.txt”, and 4 more". */
export function listNames(names: readonly string[], mostShown = SHOWN_NAMES): string {
  const shown = names.slice(0, mostShown).map((name) => `“${name}”`);
  const more = names.length - shown.length;
  return new Intl.ListFormat().format(more > 0 ? [...shown, `${more} more`] : shown);
}
