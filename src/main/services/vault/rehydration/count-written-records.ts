/*
 * Counts what a vault's database holds beside its sources. Each kind of record is an entry in one
 * fixed list, and its SQL fragment goes to a reader that tolerates damage, so a table that can't
 * be read costs only its own count. The results keep the order of the list and carry everything of
 * an entry but its fragment.
 */
import { DERIVED_DATASOURCE } from "../../../../../shared/augmentation/derived-sources.ts";
import type { RecordCount } from "../../../../../shared/vaults/written-records.ts";
import { ADDED_TABLES } from "../../../database/vault/schema/vault-tables.ts";
import { LenientVaultReader } from "./lenient-vault-reader.ts";

interface CountedRecords extends Omit<RecordCount, "count"> {
  /** What follows the FROM of a query. */
  readonly place: string;
}

const IN_ADDED_TABLES = ADDED_TABLES.flatMap(({ written }) =>
  written.map(({ table: { name }, names, isPart = false }) => ({ record: name, names, isPart, place: name })),
);

/**
 * The reader puts each place behind "SELECT count(*) AS count FROM" as it stands, so only constant
 * text belongs here, and a WHERE may follow the table.
 */
const WRITTEN_RECORDS: readonly CountedRecords[] = [
  { record: "projects", names: ["project", "projects"], isPart: false, place: "project" },
  {
    record: "paragraphs",
    names: ["paragraph written in a project", "paragraphs written in projects"],
    isPart: true,
    place: "block WHERE datastore IN (SELECT datastore_id FROM project)",
  },
  ...IN_ADDED_TABLES,
  { record: "tags", names: ["tag", "tags"], isPart: false, place: "tag" },
  {
    record: "tagsOfEntries",
    names: ["tag of an entry", "tags of entries"],
    isPart: true,
    place: "tag_item_block",
  },
  {
    record: "derivedTexts",
    names: ["kept summary or translation", "kept summaries and translations"],
    isPart: false,
    place: `block WHERE datastore IN (
      SELECT datastore._id FROM datastore JOIN datasource ON datasource._id = datastore.datasource
      WHERE datasource.name = '${DERIVED_DATASOURCE}' AND datastore.status <> 'deleting')`,
  },
  {
    record: "inboxFiles",
    names: ["file that the inbox knows", "files that the inbox knows"],
    isPart: false,
    place: "inbox_candidate",
  },
  {
    record: "foundFiles",
    names: ["mark of a file found on this computer", "marks of files found on this computer"],
    isPart: false,
    place: "discovery_provenance",
  },
  {
    record: "linkPreviews",
    names: ["preview of a web page", "previews of web pages"],
    isPart: false,
    place: "link_preview",
  },
];

/** What the database holds beside the sources. Null where it is gone, or nothing of it can be read. */
export function countWrittenRecords(databasePath: string): RecordCount[] | null {
  const database = LenientVaultReader.open(databasePath);
  if (!database) return null;
  try {
    const counts = WRITTEN_RECORDS.map(({ place, ...record }) => ({
      ...record,
      count: database.count(place),
    }));
    // A zero is an answer, a null is not: counts of null and 0 are returned as they are, while
    // nothing but nulls means that nothing could be told.
    return counts.every(({ count }) => count === null) ? null : counts;
  } finally {
    // Also reached when a count throws, which it does for errors other than damage or a missing
    // table.
    database.close();
  }
}
