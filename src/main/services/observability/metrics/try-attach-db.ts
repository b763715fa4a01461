import { existsSync } from "node:fs";
import type Database from "better-sqlite3";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** A database beside the main one, without which only some figures are less exact. */
export interface AttachedDatabase {
  readonly path: string;
  readonly alias: "receipts" | "events" | "jobs";
  readonly sentinelTable: string;
  /** Of the sentinel table. Older files lack some. */
  readonly requiredColumns: readonly string[];
  readonly label: string;
  readonly missingFileFeature: string;
  readonly missingTableFeature: string;
}

/** Whether the database can be used from now on, under its alias. One that can't is let go again. */
export function tryAttachDb(db: Database.Database, spec: AttachedDatabase, logger: NamedLogger): boolean {
  const { path, alias, label, missingFileFeature, missingTableFeature } = spec;
  if (path === "") return false;
  if (!existsSync(path)) {
    logger.debug(`${label} not found — ${missingFileFeature} disabled`, { path });
    return false;
  }
  let isAttached = false;
  let isUsable = false;
  try {
    db.prepare(`ATTACH DATABASE ? AS ${alias}`).run(path);
    isAttached = true;
    isUsable = isComplete(db, spec, logger);
  } catch (error) {
    logger.warn(`Failed to attach ${label} — ${missingTableFeature} disabled`, {
      path,
      error: messageOf(error),
    });
  }
  if (isAttached && !isUsable) detach(db, alias);
  return isUsable;
}

function isComplete(
  db: Database.Database,
  { path, alias, sentinelTable, requiredColumns, label, missingTableFeature }: AttachedDatabase,
  logger: NamedLogger,
): boolean {
  const table = db.prepare(`SELECT 1 FROM ${alias}.sqlite_master WHERE type = 'table' AND name = ?`);
  if (!table.get(sentinelTable)) {
    const message = `${label} attached but ${sentinelTable} table absent — ${missingTableFeature} disabled`;
    logger.debug(message, { path });
    return false;
  }
  const columns = db
    .prepare("SELECT name FROM pragma_table_info(?, ?)")
    .pluck()
    .all(sentinelTable, alias) as string[];
  const missingColumns = requiredColumns.filter((name) => !columns.includes(name));
  if (missingColumns.length === 0) {
    logger.debug(`${label} attached`, { path });
    return true;
  }
  const message = `${label} attached but ${sentinelTable} is missing required columns — ${missingTableFeature} disabled`;
  logger.warn(message, { path, missingColumns });
  return false;
}

/** Otherwise the file could be neither deleted nor migrated. */
function detach(db: Database.Database, alias: string): void {
  try {
    db.exec(`DETACH DATABASE ${alias}`);
  } catch {
    // It goes with the connection.
  }
}
