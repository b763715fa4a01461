/*
 * Adds the column for searched text, names the entry of each block and writes entry counts into
 * the metadata of older events. The counts are filled in where the tables still prove them: for a
 * datastore's sole import whose blocks are unchanged in number, and for updates that changed
 * nothing. Other events keep their metadata as it is.
 */
import { NO_ENTRY_CHANGES } from "../../../../../../shared/imports/entry-changes.ts";
import type { QueryConnection } from "../../../connection/query-connection.ts";
import { addMissingColumns } from "../../../migration/table-changes.ts";
import { countEntries } from "../../count-entries.ts";
import { dropBlockFullText } from "../../schema/drop-block-full-text.ts";
import { defineVaultMigration } from "../define-vault-migration.ts";
import { nameEntriesOfBlocks } from "./name-entries-of-blocks.ts";

interface LoneImport {
  readonly eventId: number;
  readonly datastoreId: number;
}

/**
 * An import qualifies if its datastore has no other import, no update that changed blocks and no
 * rewind, and still holds as many blocks as were added. With 120 added and 119 left, it is passed
 * over, since today's entries no longer show what it brought. Metadata that is not valid JSON is
 * excluded because json_set would fail on it.
 */
const SELECT_LONE_IMPORTS = `
  SELECT event_id AS eventId, datastore AS datastoreId FROM event_import AS import
  WHERE added_blocks > 0 AND json_valid(coalesce(metadata, '{}'))
    AND EXISTS (SELECT 1 FROM datastore WHERE _id = import.datastore)
    AND NOT EXISTS (SELECT 1 FROM event_import AS other
      WHERE other.datastore = import.datastore AND other.event_id <> import.event_id)
    AND NOT EXISTS (SELECT 1 FROM event_update AS other
      WHERE other.datastore = import.datastore AND added_blocks + changed_blocks + deleted_blocks > 0)
    AND NOT EXISTS (SELECT 1 FROM event_rewind AS other WHERE other.datastore = import.datastore)
    AND (SELECT count(*) FROM block WHERE block.datastore = import.datastore) = added_blocks`;

/**
 * json(?) makes the bound text an object inside the metadata instead of a quoted string. Other
 * keys stay, and NULL metadata starts as an empty object.
 */
const noteEntries = (table: string) => `
  UPDATE ${table} SET metadata = json_set(coalesce(metadata, '{}'), '$.entries', json(?))`;

export const findEntriesByTheirWords = defineVaultMigration({
  version: 44,
  description:
    "Entries are found by the words that one reads in them, and imports tell how many they brought",
  up(connection) {
    addMissingColumns(connection, "block", ["searched_text TEXT"]);
    nameEntriesOfBlocks(connection);
    // Version 45 fills it.
    dropBlockFullText(connection);
    countEntriesOfImports(connection);
  },
});

/**
 * Events tell since then what they did in entries. Of older ones it is known where a source still holds just what its
 * import brought, and where nothing has changed.
 */
function countEntriesOfImports(connection: QueryConnection): void {
  for (const { eventId, datastoreId } of connection.all<LoneImport>(SELECT_LONE_IMPORTS)) {
    const { all: added, others } = countEntries(connection, datastoreId);
    // The counts come after the spread so that they replace the defaults.
    const entries = JSON.stringify({ ...NO_ENTRY_CHANGES, added, others });
    connection.run(`${noteEntries("event_import")} WHERE event_id = ?`, entries, eventId);
  }
  // If one of the three counts is NULL, so is the sum, and the event is left alone.
  connection.run(
    `${noteEntries("event_update")}
     WHERE added_blocks + changed_blocks + deleted_blocks = 0 AND json_valid(coalesce(metadata, '{}'))`,
    JSON.stringify(NO_ENTRY_CHANGES),
  );
}
