/*
 * Turns a list of new tables into a migration: the upgrade creates them in the order given and
 * then analyzes them, and the downgrade drops them in reverse, so that a table can refer to one
 * listed before it.
 */
import { createTable } from "../schema/create-vault-schema.ts";
import type { AddedTables } from "../schema/vault-tables.ts";
import { defineVaultMigration } from "./define-vault-migration.ts";
import { analyze, dropTables } from "./schema-changes.ts";
import type { VaultMigration } from "./vault-migration.ts";

/** The step by which vaults get new tables. */
export function addTables({ version, description, tables }: AddedTables): VaultMigration {
  const names = tables.map(({ name }) => name);
  return defineVaultMigration({
    version,
    description,
    up(connection) {
      for (const table of tables) createTable(connection, table);
      analyze(connection, ...names);
    },
    down: (connection) => dropTables(connection, ...names.toReversed()),
  });
}
