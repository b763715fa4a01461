/*
 * Compares the live schema of each up-to-date vault with the one that the creation code produces,
 * and logs the differences. The expected schema isn't written down anywhere here: it is read back
 * from an in-memory database built by the same functions that set up vaults. Both sides go through
 * readVaultSchema, so they have the same shape and compareVaultSchema can treat them as plain sets
 * of names. Errors of one vault are logged and the loop goes on, while errors outside that step
 * end the whole check with a warning.
 */
import { existsSync } from "node:fs";
import { setImmediate as nextTurn } from "node:timers/promises";
import Database from "better-sqlite3";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { QueryConnection } from "../../database/connection/query-connection.ts";
import { readDatabase } from "../../database/vault/probe-vault-database.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
  createVaultViews,
} from "../../database/vault/schema/create-vault-schema.ts";
import {
  isCurrent,
  listRegisteredVaults,
  scanVaultDatabase,
} from "../../database/vault/upgrade/scan-vault-databases.ts";
import { messageOf } from "../../libs/message-of.ts";
import { actorsDatabasePath } from "./detect-vault-migrations.ts";

export interface ExpectedVaultSchema {
  readonly tables: ReadonlyMap<string, ReadonlySet<string>>;
  readonly indexes: ReadonlySet<string>;
}

/**
 * Holds just what is absent. Tables, columns or indexes that a vault has beyond the expected ones
 * don't count as drift.
 */
export interface VaultSchemaDrift {
  readonly missingTables: readonly string[];
  /** Each as "table.column". */
  readonly missingColumns: readonly string[];
  readonly missingIndexes: readonly string[];
}

// Migrated vaults keep these old rows under the new name; vaults created today have the table under the old one.
const RENAMED_TABLES: Readonly<Record<string, string>> = { project_member: "project_member_deprecated" };

/** Reports in the log what vaults lack of the current schema. It repairs nothing and never fails. */
export async function verifyVaultSchema({
  appDataPath,
  logger,
}: {
  readonly appDataPath: string;
  readonly logger: NamedLogger;
}): Promise<void> {
  try {
    const actorsDbPath = actorsDatabasePath(appDataPath);
    if (!existsSync(actorsDbPath)) return;
    let expected: ExpectedVaultSchema | undefined;
    let vaultsChecked = 0;
    let vaultsWithDrift = 0;
    for (const vault of listRegisteredVaults(actorsDbPath)) {
      // The windows are in use meanwhile.
      await nextTurn();
      const scan = scanVaultDatabase(appDataPath, vault);
      // A vault that isn't current would differ from today's schema anyway, so it is neither
      // compared nor counted.
      if (!isCurrent(scan)) continue;
      const { vaultId, vaultName, dbPath } = scan;
      // Counted before the read, so a vault that can't be opened still adds to vaultsChecked, but
      // not to vaultsWithDrift.
      vaultsChecked += 1;
      // Built for the first current vault and reused for the others. It stands outside the inner
      // try because a failure here would concern all vaults, not this one.
      expected ??= readExpectedVaultSchema();
      try {
        const drift = compareVaultSchema(expected, readDatabase(dbPath, readVaultSchema));
        if (!hasDrift(drift)) continue;
        vaultsWithDrift += 1;
        logger.warn(
          "Vault schema drift detected: live schema is missing objects the current version expects",
          { vaultId, vaultName, ...drift },
        );
      } catch (error) {
        const message = messageOf(error);
        logger.warn("Vault schema verification skipped a vault (open/read failed)", { vaultId, message });
      }
    }
    if (vaultsChecked === 0) return;
    logger.info("Vault schema verification complete", { vaultsChecked, vaultsWithDrift });
  } catch (error) {
    logger.warn("Vault schema verification step failed (skipped)", { message: messageOf(error) });
  }
}

export function compareVaultSchema(
  expected: ExpectedVaultSchema,
  live: ExpectedVaultSchema,
): VaultSchemaDrift {
  // Looks under the current name first and then under the renamed one. A vault with only
  // project_member_deprecated therefore passes as having project_member, and a column lacking
  // there is reported as "project_member.column".
  const liveColumns = (table: string) =>
    live.tables.get(table) ?? live.tables.get(RENAMED_TABLES[table] ?? "");
  const tables = [...expected.tables];
  return {
    missingTables: tables
      .map(([table]) => table)
      .filter((table) => !liveColumns(table))
      .sort(),
    missingColumns: tables
      .flatMap(([table, columns]) => {
        const present = liveColumns(table);
        // An absent table is already named in missingTables, so its columns aren't repeated here.
        return present ? absentFrom(present, columns).map((column) => `${table}.${column}`) : [];
      })
      .sort(),
    missingIndexes: absentFrom(live.indexes, expected.indexes).sort(),
  };
}

/** The schema as the application creates it today. */
export function readExpectedVaultSchema(): ExpectedVaultSchema {
  const database = new Database(":memory:");
  try {
    const vault = new QueryConnection(database);
    // The tables come first, as SQLite can't create an index on a table that doesn't exist yet.
    createVaultTables(vault);
    createVaultIndexes(vault);
    createVaultViews(vault);
    createBlockFts(vault);
    return readVaultSchema(database);
  } finally {
    database.close();
  }
}

export function readVaultSchema(database: Database.Database): ExpectedVaultSchema {
  // Gives one row for each column of each table. The underscore is escaped because LIKE would
  // otherwise take it for any character and also leave out a table named, say, "sqliteX".
  const columns = database
    .prepare<[], { table: string; column: string }>(
      `SELECT master.name AS "table", info.name AS "column"
       FROM sqlite_master AS master JOIN pragma_table_info(master.name) AS info
       WHERE master.type = 'table' AND master.name NOT LIKE 'sqlite\\_%' ESCAPE '\\'`,
    )
    .all();
  // Indexes that SQLite makes by itself for UNIQUE and PRIMARY KEY constraints have no sql text.
  // They are left out, since their names are generated.
  const indexes = database
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL")
    .pluck()
    .all();
  return {
    tables: new Map(
      [...Map.groupBy(columns, ({ table }) => table)].map(([table, rows]) => [
        table,
        new Set(rows.map(({ column }) => column)),
      ]),
    ),
    indexes: new Set(indexes),
  };
}

/**
 * Keeps the order of the expected names; compareVaultSchema sorts the result so that the log reads
 * the same each time.
 */
function absentFrom(present: ReadonlySet<string>, expected: ReadonlySet<string>): string[] {
  return [...expected].filter((name) => !present.has(name));
}

function hasDrift({ missingTables, missingColumns, missingIndexes }: VaultSchemaDrift): boolean {
  return missingTables.length + missingColumns.length + missingIndexes.length > 0;
}
