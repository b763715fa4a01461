/*
 * Opens a temporary SQLite file with the import schema and offers a single way to fill it. The
 * schema has to run before the insert is prepared, since preparing needs the table. Callers pass
 * rows to insertAll and call close at the end.
 */
import { openTempSqliteFile } from "../../src/main/database/connection/temp-sqlite-file.ts";
import type { TempDbBlock } from "../../src/main/features/import-v2/framework/temp-db-block.ts";
import { TEMP_DB_SCHEMA } from "../../src/main/features/import-v2/framework/temp-db-schema.ts";

/** Takes the rows of an import by nothing but an insert, through the same kind of connection. */
export function openBareTable(path: string) {
  const database = openTempSqliteFile(path);
  database.pragma("journal_mode = MEMORY");
  database.exec(TEMP_DB_SCHEMA);
  const insert = database.prepare(
    `INSERT INTO new_state (source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, container,
       sequence, annotations_text, annotations_blocks, annotations_marks, additional_dates, metadata)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  return {
    insertAll: database.transaction((rows: readonly TempDbBlock[]) => {
      // All rows of a call share one transaction, so they are committed together, and an error in
      // one takes back the others.
      for (const row of rows) {
        // Values are bound by position and must follow the column list. better-sqlite3 binds no
        // booleans, hence Number for the two flags.
        insert.run(
          row.source_uid,
          row.content,
          row.ctime,
          row.mtime,
          row.structure_type,
          Number(row.is_boundary),
          Number(row.is_entry),
          row.container,
          row.sequence,
          row.annotations_text,
          row.annotations_blocks,
          row.annotations_marks,
          row.additional_dates,
          row.metadata,
        );
      }
    }),
    close: () => database.close(),
  };
}
