/**
 * Turns titles into one line of quoted examples, cutting the long ones.
 */
const LONGEST_TITLE = 48;

/** "“Bread that collapses”, “Better sleep”". */
export const listExamples = (titles: readonly string[]): string =>
  titles.map((title) => `“${shorten(title.trim())}”`).join(", ");

/**
 * A title of 49 characters keeps 48; trimEnd avoids a gap before the ellipsis.
 */
const shorten = (title: string): string =>
  title.length > LONGEST_TITLE ? `${title.slice(0, LONGEST_TITLE).trimEnd()}…` : title;
