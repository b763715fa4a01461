/*
 * Declares the log of what was done to datastores. Each event has a row in `event` with its type
 * and time, and its details in a table for that kind, under the same id. The detail tables are put
 * together from shared groups of columns. They keep the datastore's guid, so the log can still
 * tell which one was meant after it is deleted.
 */
import type { ColumnDefinition, TableDefinition } from "../../tables/table-definition.ts";
import {
  INTEGER,
  naming,
  outlives,
  REQUIRED_INTEGER,
  REQUIRED_TEXT,
  ROW_ID,
  TEXT,
  textDefaultingTo,
  UNIQUE_TEXT,
  ZERO,
} from "./columns.ts";

type Columns = Readonly<Record<string, ColumnDefinition>>;

/**
 * The primary key is also the reference: an event has at most one row in each detail table, and
 * that row goes when the event does. The event has to be inserted first.
 */
const EVENT_KEY: Columns = {
  event_id: {
    type: "INTEGER",
    primaryKey: true,
    references: { table: "event", column: "_id", onDelete: "CASCADE" },
  },
};

/**
 * When the datastore is deleted, `datastore` becomes null and only the guid still names it.
 */
const OF_DATASTORE: Columns = {
  ...EVENT_KEY,
  datastore: outlives("datastore"),
  datastore_guid: REQUIRED_TEXT,
};

/**
 * `event_sequence` may be null, so code that sorts or continues the numbering has to allow for
 * events without one.
 */
const PACKAGE: Columns = {
  event_sequence: INTEGER,
  no_package: ZERO,
  event_package_path: TEXT,
  metadata: TEXT,
};

/** What the verification of an event's package found. */
export const VERIFICATION: Columns = {
  verified_at: INTEGER,
  verdict: TEXT,
  snapshot_hash: TEXT,
  block_count: INTEGER,
  verifier_version: TEXT,
};

const ADDITIONS = counts("added_blocks", "added_root_blocks", "word_count", "character_count");
const CHANGES = counts(
  "unchanged_blocks",
  "changed_blocks",
  "deleted_blocks",
  "unchanged_root_blocks",
  "changed_root_blocks",
  "deleted_root_blocks",
);

export const eventType: TableDefinition = { name: "event_type", columns: { _id: ROW_ID, type: UNIQUE_TEXT } };

/** Stored rows refer to these numbers, so none of them may change. */
export const EVENT_TYPE_IDS = {
  import: 1,
  update: 2,
  delete: 3,
  reparse: 5,
  export: 6,
  rehydration: 7,
  rewind: 8,
} as const;

export const event: TableDefinition = {
  name: "event",
  columns: {
    _id: ROW_ID,
    guid: UNIQUE_TEXT,
    type: naming("event_type", { onDelete: "SET NULL" }),
    ctime: REQUIRED_INTEGER,
    metadata: TEXT,
  },
};

export const eventImport = datastoreEvent("event_import", { ...ADDITIONS, ...PACKAGE, ...VERIFICATION });

export const eventUpdate = datastoreEvent("event_update", {
  ...ADDITIONS,
  ...CHANGES,
  ...PACKAGE,
  ...VERIFICATION,
});

/**
 * `counts` serves here for the two sequence numbers as well, since it makes plain required
 * integers.
 */
export const eventRewind = datastoreEvent("event_rewind", {
  ...ADDITIONS,
  ...CHANGES,
  ...counts("target_sequence", "source_tip_sequence"),
  reconstructed_block_count: INTEGER,
  reconstructed_resource_count: INTEGER,
  ...PACKAGE,
  ...VERIFICATION,
});

export const eventDelete = datastoreEvent("event_delete", {
  ...counts("deleted_blocks", "deleted_root_blocks"),
  metadata: TEXT,
});

/**
 * `completed_at` may be missing, but the block counts may not: whoever stores a row before the
 * work is done has to give numbers for them.
 */
export const eventReparse = datastoreEvent("event_reparse", {
  ...counts("total_blocks", "reparsed_blocks", "reparsed_root_blocks"),
  parser_error_count: ZERO,
  started_at: REQUIRED_INTEGER,
  completed_at: INTEGER,
  duration_ms: INTEGER,
  parser_version: TEXT,
  trigger: textDefaultingTo("manual"),
  ...PACKAGE,
  ...VERIFICATION,
});

export const eventExport = datastoreEvent("event_export", {
  target_format: REQUIRED_TEXT,
  output_path: REQUIRED_TEXT,
  ...counts("total_blocks", "files_created", "total_bytes"),
  quality_score: { type: "REAL", notNull: true, default: 0 },
  duration_ms: REQUIRED_INTEGER,
  metadata: TEXT,
});

/**
 * One such event covers several datastores, so it has the event's key but no datastore columns,
 * and isn't built by `datastoreEvent`.
 */
export const eventRehydration: TableDefinition = {
  name: "event_rehydration",
  columns: {
    ...EVENT_KEY,
    ...counts("datastores_succeeded", "datastores_failed", "total_blocks", "duration_ms"),
    vault_name: TEXT,
    errors: TEXT,
    metadata: TEXT,
  },
};

/** The tables whose events may have written a package, each numbered within its datastore. */
export const PACKAGE_EVENT_TABLES = [eventImport, eventUpdate, eventRewind, eventReparse] as const;

/**
 * Puts the key and datastore columns before the given ones; a given column of the same name would
 * replace the shared one. For `event_import` the index becomes `idx_event_import_datastore`.
 */
function datastoreEvent(name: string, columns: Columns): TableDefinition {
  return {
    name,
    columns: { ...OF_DATASTORE, ...columns },
    indexes: { [`idx_${name}_datastore`]: ["datastore"] },
  };
}

/**
 * Makes one required integer column for each name. They have no default, unlike `ZERO`, so an
 * insert that leaves one out fails instead of storing 0.
 */
function counts(...names: string[]): Columns {
  return Object.fromEntries(names.map((name) => [name, REQUIRED_INTEGER]));
}
