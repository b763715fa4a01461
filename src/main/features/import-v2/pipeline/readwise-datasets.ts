/** What each of the service's own importers reads, by its datasource name. */
export const READWISE_DATASETS: ReadonlyMap<string, "highlights" | "reader"> = new Map([
  ["readwise-highlights-remote", "highlights"],
  ["readwise-reader-remote", "reader"],
]);
