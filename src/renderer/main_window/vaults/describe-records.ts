/*
 * Puts counts of records into words and judges whether a database is lost altogether. Both
 * functions rest on the same table of names, so a record added there is also one that isUnreadable
 * expects to find lost.
 */
import type { RecordCount, WrittenRecord } from "../../../../shared/vaults/written-records.ts";
import { countOf } from "../formats/numbers.ts";

const NAMES: Readonly<Record<RecordCount["record"], readonly [one: string, many: string]>> = {
  entries: ["entry", "entries"],
  projects: ["project", "projects"],
  paragraphs: ["paragraph written in a project", "paragraphs written in projects"],
  collections: ["collection", "collections"],
  collectedEntries: ["entry of a collection", "entries of collections"],
  packages: ["package", "packages"],
  tags: ["tag", "tags"],
  derivedTexts: ["kept summary or translation", "kept summaries and translations"],
  inboxFiles: ["file that the inbox knows", "files that the inbox knows"],
  foundFiles: ["mark of a file found on this computer", "marks of files found on this computer"],
  linkPreviews: ["preview of a web page", "previews of web pages"],
};

/** "2 projects", or "some projects" where nobody can tell how many. */
export function describeRecords({ record, count }: RecordCount): string {
  const [one, many] = NAMES[record];
  // Only null means unknown. A count of 0 goes to countOf like any other number.
  return count === null ? `some ${many}` : countOf(count, one, many);
}

/** Whether there is no database, or nothing of it can be read. */
export const isUnreadable = (records: readonly RecordCount[]): boolean => {
  const lost = new Set(records.filter(({ count }) => count === null).map(({ record }) => record));
  // A record missing from the list counts as not lost, so an empty list gives false. Entries are
  // passed over, whatever their count.
  return Object.keys(NAMES).every((record) => record === "entries" || lost.has(record as WrittenRecord));
};
