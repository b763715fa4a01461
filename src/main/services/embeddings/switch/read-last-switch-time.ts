import { existsSync } from "node:fs";
import Database from "better-sqlite3";

/** When a vault was last given to another model, in milliseconds since the Unix epoch. 0 when it never was. */
export function readLastSwitchTime(semanticDbPath: string): number {
  if (!existsSync(semanticDbPath)) return 0;
  const database = new Database(semanticDbPath, { readonly: true, fileMustExist: true });
  try {
    if (!database.prepare("SELECT 1 FROM sqlite_master WHERE name = 'vault_switch_history'").get()) return 0;
    const sql = "SELECT coalesce(max(started_at), 0) FROM vault_switch_history WHERE state <> 'failed'";
    return database.prepare<[], number>(sql).pluck().get()!;
  } finally {
    database.close();
  }
}
