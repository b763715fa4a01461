import Database from "better-sqlite3";
import type { TempDbBlock } from "../../src/main/features/import-v2/framework/temp-db-block.ts";
import { TEMP_DB_SCHEMA } from "../../src/main/features/import-v2/framework/temp-db-schema.ts";

/** Takes the rows of an import by nothing but an insert. */
export function openBareTable(path: string) {
  const database = new Database(path);
  database.pragma("journal_mode = MEMORY");
  database.pragma("synchronous = OFF");
  database.exec(TEMP_DB_SCHEMA);
  const insert = database.prepare(
    `INSERT INTO new_state (source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, container,
       sequence, metadata)
     VALUES (@source_uid, @content, @ctime, @mtime, @structure_type, @is_boundary, @is_entry, @container,
       @sequence, @metadata)`,
  );
  return {
    insertAll: database.transaction((rows: readonly TempDbBlock[]) => {
      for (const row of rows) {
        insert.run({ ...row, is_boundary: Number(row.is_boundary), is_entry: Number(row.is_entry) });
      }
    }),
    close: () => database.close(),
  };
}
