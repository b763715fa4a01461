import { closeSync, openSync, readSync } from "node:fs";
import Database from "better-sqlite3";
import { isDatabase, listSetAsideDatabases, replaceDatabase } from "./set-aside-database.ts";

/**
 * An older version of the application sets a newer file aside and begins one of its own. This finds the newer one, if
 * the application can use it by now. Files that were set aside as damaged have no higher version than what followed.
 */
export function findNewerSetAsideDatabase(
  path: string,
  currentVersion: number,
  latestVersion: number,
): string | undefined {
  return listSetAsideDatabases(path).findLast((file) => {
    const version = isDatabase(file) ? readStoredVersion(file) : 0;
    return currentVersion < version && version <= latestVersion;
  });
}

/** Puts the file in its place again, with what has been written since. Both must be closed. Gives the other's new path. */
export function bringBackDatabase(path: string, setAside: string): string {
  const database = new Database(setAside);
  try {
    // Parents may come after the rows that name them.
    database.pragma("foreign_keys = OFF");
    database.prepare("ATTACH ? AS later").run(path);
    // Whoever is killed after this adds nothing twice.
    database.transaction(() => addLaterRows(database)).immediate();
  } finally {
    database.close();
  }
  return replaceDatabase(path, setAside);
}

// Where tables number their rows themselves, the numbers of both files mean different things.
const COLUMNS_TO_ADD = `
  SELECT tables.name AS "table", group_concat('"' || replace(columns.name, '"', '""') || '"') AS columns
  FROM pragma_table_list AS tables JOIN pragma_table_info(tables.name, 'later') AS columns
    JOIN pragma_table_info(tables.name, 'main') AS kept ON kept.name = columns.name
  WHERE tables.schema = 'later' AND tables.type = 'table' AND tables.name NOT LIKE 'sqlite_%'
  GROUP BY tables.name HAVING sum(columns.pk > 0) <> 1 OR NOT max(columns.pk > 0 AND columns.type = 'INTEGER')`;

function addLaterRows(database: Database.Database): void {
  const tables = database.prepare<[], { table: string; columns: string }>(COLUMNS_TO_ADD).all();
  for (const { table, columns } of tables) {
    const name = `"${table.replaceAll('"', '""')}"`;
    database.exec(`INSERT OR IGNORE INTO main.${name} (${columns}) SELECT ${columns} FROM later.${name}`);
  }
}

// From the head of the file: a damaged one must stay as it is, and SQLite would write to it.
function readStoredVersion(path: string): number {
  const head = Buffer.alloc(64);
  const file = openSync(path, "r");
  try {
    readSync(file, head, 0, head.length, 0);
  } finally {
    closeSync(file);
  }
  return head.toString("latin1", 0, 15) === "SQLite format 3" ? head.readUInt32BE(60) : 0;
}
