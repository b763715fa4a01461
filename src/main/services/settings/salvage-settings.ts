import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { salvageRows } from "../../database/salvage-rows.ts";

export const GLOBAL_SETTINGS = { table: "global_settings", key: "key", index: "idx_global_settings_key" };
const USER_SETTINGS = { table: "settings", key: "user_id", index: "idx_settings_user_id" };

// A text that is no JSON was damaged without SQLite noticing.
const INSERT_GLOBAL = `
  INSERT OR IGNORE INTO global_settings (id, key, value_json, description, created_at, updated_at)
  SELECT @id, @key, @value_json, @description, @created_at, @updated_at WHERE json_valid(@value_json)`;
const INSERT_USER = `
  INSERT OR IGNORE INTO settings (id, user_id, settings_json, created_at, updated_at, settings_version)
  SELECT @id, @user_id, @settings_json, @created_at, @updated_at, @settings_version
  WHERE json_valid(@settings_json)`;

/** Copies each setting that can still be read. */
export function salvageSettings(damagedPath: string, target: QueryConnection): void {
  for (const row of salvageRows(damagedPath, GLOBAL_SETTINGS).rows) target.run(INSERT_GLOBAL, row);
  for (const row of salvageRows(damagedPath, USER_SETTINGS).rows) target.run(INSERT_USER, row);
}
