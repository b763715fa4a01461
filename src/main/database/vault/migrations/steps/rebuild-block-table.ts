import type { QueryConnection } from "../../../connection/query-connection.ts";
import { hasColumn } from "../../../migration/table-changes.ts";
import { buildCreateTableSql } from "../../../tables/table-sql.ts";
import { vaultDatabaseNames } from "../../../vault-names.ts";
import { block } from "../../schema/content-tables.ts";
import { withoutColumns } from "../schema-changes.ts";
import type { VaultMigration } from "../vault-migration.ts";
import { rebuildEarlyFullText } from "./early-full-text.ts";

const ADDED_BY_LATER_VERSIONS = ["property_text", "is_entry", "searched_text"];

/** Runs outside its caller's transaction, in which enforcing references cannot be switched off. */
export const rebuildBlockTable: VaultMigration = {
  version: 8,
  description: "Blocks go together with the block that contains them",
  upgrade(databaseApi, vaultId) {
    const connection = databaseApi.get(vaultDatabaseNames(vaultId).blocks);
    withTableReplacement(connection, () => {
      replaceBlockTable(connection);
      rebuildEarlyFullText(connection);
      // Together with the change itself: otherwise a stop right here would have all of it done again.
      connection.raw.pragma("user_version = 8");
    });
  },
};

function replaceBlockTable(connection: QueryConnection): void {
  const later = ADDED_BY_LATER_VERSIONS.filter((column) => !hasColumn(connection, "block", column));
  const table = withoutColumns(block, ...later);
  const columns = Object.keys(table.columns).filter((column) => hasColumn(connection, "block", column));
  const indexes = connection.all<{ sql: string }>(
    "SELECT sql FROM sqlite_master WHERE type = 'index' AND tbl_name = 'block' AND sql IS NOT NULL",
  );
  connection.run(buildCreateTableSql({ ...table, name: "block_new" }));
  // The ids of deleted blocks stay taken, since other files may still name them.
  connection.run(`
    INSERT INTO sqlite_sequence (name, seq) SELECT 'block_new', seq FROM sqlite_sequence WHERE name = 'block'`);
  connection.run(`INSERT INTO block_new (${columns}) SELECT ${columns} FROM block ORDER BY _id`);
  connection.run("DROP TABLE block");
  connection.run("ALTER TABLE block_new RENAME TO block");
  for (const { sql } of indexes) connection.run(sql);
}

/**
 * Lets a table be dropped while others refer to it: their rows would otherwise be deleted with it, and views that read
 * it would refuse its successor's new name.
 */
function withTableReplacement(connection: QueryConnection, work: () => void): void {
  const { raw } = connection;
  const settings = ["foreign_keys", "legacy_alter_table"] as const;
  const [foreignKeys, legacyAlterTable] = settings.map((name) => raw.pragma(name, { simple: true }));
  try {
    raw.pragma("foreign_keys = OFF");
    raw.pragma("legacy_alter_table = ON");
    if (raw.pragma("foreign_keys", { simple: true }) !== 0) {
      throw new Error("The block table cannot be replaced within another transaction");
    }
    connection.transaction(work);
  } finally {
    raw.pragma(`foreign_keys = ${foreignKeys}`);
    raw.pragma(`legacy_alter_table = ${legacyAlterTable}`);
  }
}
