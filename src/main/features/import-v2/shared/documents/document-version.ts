/**
 * How documents in folders are cut into texts, by their kinds. To be raised with each change to that: the next update then
 * reads all of the kind again, and otherwise only those that have changed.
 */
export const DOCUMENT_VERSIONS: Readonly<Record<string, number>> = {
  markdown: 4,
  text: 2,
  word: 4,
  pdf: 5,
  csv: 4,
};
