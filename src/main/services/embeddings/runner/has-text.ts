/** The same as JavaScript trims, and the markers of what stands within a text. */
export const BLANKS =
  "\ufffc\t\n\v\f\r \u00a0\u1680\u2000\u2001\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200a\u2028\u2029\u202f\u205f\u3000\ufeff";

/** Of a note of Evernote. */
const EMPTY_LINE = "<div><br/></div>";

/**
 * A condition that a table's blocks fulfil which say something. Its parameter `blanks` is to be `BLANKS`. The roots of a
 * project's documents hold an empty list instead of a text.
 */
export function hasText(table: string): string {
  const annotated = `trim(coalesce(${table}.annotations_text, ''), @blanks)`;
  return `(trim(${table}.content, @blanks) NOT IN ('', '${EMPTY_LINE}') OR ${annotated} NOT IN ('', '[]'))`;
}
