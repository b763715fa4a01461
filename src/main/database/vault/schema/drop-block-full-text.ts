import type Database from "better-sqlite3";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { isReadableTable } from "../is-readable-table.ts";
import { BLOCK_FULL_TEXT_TRIGGERS } from "./block-full-text.ts";

/** Where the index keeps what it knows. */
const LIST_STORES = "SELECT name FROM sqlite_schema WHERE type = 'table' AND name GLOB 'fts_block_*'";

/**
 * Removes the full-text index, also a damaged one: that can't be opened, which SQLite's own way of dropping it needs.
 * Answers whether damaged pages of it stay in the file until that is rebuilt.
 */
export function dropBlockFullText(connection: QueryConnection): boolean {
  for (const trigger of BLOCK_FULL_TEXT_TRIGGERS) connection.run(`DROP TRIGGER IF EXISTS ${trigger}`);
  const { raw } = connection;
  let leavesPages = false;
  raw.unsafeMode(true);
  try {
    forgetTable(raw, "fts_block");
    for (const store of raw.prepare<[], string>(LIST_STORES).pluck().all()) {
      if (isReadableTable(raw, store)) {
        raw.exec(`DROP TABLE ${store}`);
      } else {
        forgetTable(raw, store);
        leavesPages = true;
      }
    }
  } finally {
    raw.unsafeMode(false);
  }
  connection.run("DROP VIEW IF EXISTS block_text");
  return leavesPages;
}

function forgetTable(raw: Database.Database, name: string): void {
  raw.pragma("writable_schema = ON");
  try {
    raw.prepare("DELETE FROM sqlite_schema WHERE type = 'table' AND name = ?").run(name);
  } finally {
    // This has the schema read anew, too.
    raw.pragma("writable_schema = RESET");
  }
}
