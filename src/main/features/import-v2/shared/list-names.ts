/**
 * Joins quoted paths into an English list; from the 51st on they are only counted.
 */
const MOST_NAMED = 50;

/** “a.md”, “b.md”, and 7 more: for people. */
export function listNames(paths: readonly string[]): string {
  const named = paths.slice(0, MOST_NAMED).map((path) => `“${path}”`);
  const rest = paths.length - named.length;
  return new Intl.ListFormat("en").format(rest > 0 ? [...named, `${rest} more`] : named);
}
