import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { QueryConnection } from "../../connection/query-connection.ts";
import { DatabaseAPI } from "../../database-api.ts";
import { type SchemaSnapshot, schemaSnapshot } from "../../testing/schema-snapshot.ts";
import { tempFolder, tempInfrastructure } from "../../testing/temp-infrastructure.ts";
import { appContext } from "../../testing/test-contexts.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";
import { expectKnownEntries } from "../testing/expect-known-entries.ts";
import { tempVault } from "../testing/temp-vault.ts";
import { createWorkerDatabaseApiShim, migrationLogger } from "./migrate-vault-batch.ts";
import { runMigrationPipelineTask } from "./run-migration-pipeline-task.ts";
import { runVaultMigrationSteps, vaultNeedsMigration } from "./run-vault-migration-steps.ts";
import { buildEarlyVault, fillEarlyVault } from "./testing/early-vault.ts";
import { earlyVault } from "./testing/open-vault.ts";
import { planFor } from "./testing/plan-for.ts";
import { type VaultContents, vaultContents } from "./testing/vault-contents.ts";
import { VAULT_MIGRATIONS } from "./vault-migrations.ts";

const VERSIONS = Array.from({ length: CURRENT_VAULT_SCHEMA_VERSION }, (_, version) => version);

beforeEach(() => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(migrationLogger, "log").mockImplementation(() => {});
});

async function migrate(vault: QueryConnection, targetVersion: number): Promise<void> {
  const result = await runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "", targetVersion);
  expect(result).toMatchObject({ success: true });
}

describe("a vault of version", { timeout: 30_000 }, () => {
  it.each(VERSIONS)("%i reaches the newest schema in the worker with all its rows", async (version) => {
    const dbPath = join(tempFolder(), "vault.db");
    const vault = earlyVault(version, dbPath);
    fillEarlyVault(vault);
    const before = vaultContents(vault);

    const result = await runMigrationPipelineTask(planFor({ dbPath, currentVersion: version }));

    expect(result).toMatchObject({ success: true, totalMigrations: CURRENT_VAULT_SCHEMA_VERSION - version });
    expect(inFormOfNewVault(schemaSnapshot(vault.raw))).toEqual(schemaSnapshot(tempVault().raw));
    expectRowsKept(before, vaultContents(vault));
    expectSound(vault);
  });

  // Here references are enforced, which makes dropping a table dangerous.
  it.each([0, 4, 7, 17, 31])("%i reaches it with the same rows on a shared connection", async (version) => {
    const api = new DatabaseAPI(appContext(), tempInfrastructure({}, "vault-1a"));
    const vault = api.vault("vault-1a");
    buildEarlyVault(vault, version);
    fillEarlyVault(vault);
    const before = vaultContents(vault);

    expect(vaultNeedsMigration(api, "vault-1a")).toBe(true);
    expect(await runVaultMigrationSteps(api, "vault-1a")).toMatchObject({ success: true });
    expect(vaultNeedsMigration(api, "vault-1a")).toBe(false);

    expectRowsKept(before, vaultContents(vault));
    expectSound(vault);
    expect(vault.raw.pragma("foreign_keys", { simple: true })).toBe(1);
  });
});

describe("migration", { timeout: 30_000 }, () => {
  it.each(VAULT_MIGRATIONS)("$version changes nothing when it runs again", async ({ version, upgrade }) => {
    const vault = earlyVault(version - 1);
    fillEarlyVault(vault);
    await migrate(vault, version);
    const once = { schema: schemaSnapshot(vault.raw), contents: vaultContents(vault) };

    upgrade(createWorkerDatabaseApiShim(vault), "");

    expect({ schema: schemaSnapshot(vault.raw), contents: vaultContents(vault) }).toEqual(once);
  });

  it.each(VAULT_MIGRATIONS.filter(({ downgrade }) => downgrade))(
    "$version can be undone and repeated",
    async ({ version, upgrade, downgrade }) => {
      const vault = earlyVault(version - 1);
      await migrate(vault, version);
      const databaseApi = createWorkerDatabaseApiShim(vault);
      const after = schemaSnapshot(vault.raw);

      downgrade!(databaseApi, "");
      expect(schemaSnapshot(vault.raw)).not.toEqual(after);
      upgrade(databaseApi, "");

      expect(schemaSnapshot(vault.raw)).toEqual(after);
    },
  );
});

function expectRowsKept(before: VaultContents, after: VaultContents): void {
  for (const [table, rows] of Object.entries(before)) {
    if (/^collection($|_)/.test(table)) continue;
    const successor = table === "project_member" ? "project_member_deprecated" : table;
    // What a migration added itself comes after them.
    expect(after[successor]?.slice(0, rows.length), table).toMatchObject(rows);
  }
}

function expectSound(vault: QueryConnection): void {
  expect(vault.raw.pragma("integrity_check", { simple: true })).toBe("ok");
  expect(vault.raw.pragma("foreign_key_check")).toEqual([]);
  expectKnownEntries(vault);
  // Compares the index with the text that it was made from.
  vault.run("INSERT INTO fts_block(fts_block, rank) VALUES ('integrity-check', 1)");
  expect(vault.all("SELECT rowid FROM fts_block WHERE fts_block MATCH 'plums'")).toEqual([{ rowid: 2 }]);
}

/** Takes away the few marks by which a vault that grew by migrations differs from one created today. */
function inFormOfNewVault(snapshot: SchemaSnapshot): SchemaSnapshot {
  const { project_member_deprecated: projectMember, ...tables } = snapshot.tables;
  const uniqueIndexes: Record<string, [string, string]> = {
    idx_datastore_metadata_pk: ["datastore_metadata", "UNIQUE (datastore, key)"],
    idx_tag_name_parent: ["tag", "UNIQUE (name, parent_id)"],
    uq_project_scope_rule: ["project_scope_rule", "UNIQUE (project_id, rule_type, action, target_id)"],
  };
  return {
    ...snapshot,
    tables: Object.fromEntries(
      Object.entries({ ...tables, project_member: projectMember! }).map(([name, table]) => [
        name,
        {
          kind: table.kind.replace(", strict", ""),
          columns: Object.fromEntries(
            Object.entries(table.columns).map(([column, declaration]) => [
              column,
              column === "datastore_guid" ? declaration.replace(" DEFAULT ''", "") : declaration,
            ]),
          ),
          constraints: [
            ...table.constraints.filter((constraint) => !constraint.startsWith("CHECK")),
            ...Object.entries(uniqueIndexes).flatMap(([index, [owner, group]]) =>
              owner === name && index in snapshot.indexes ? [group] : [],
            ),
          ].sort(),
        },
      ]),
    ),
    indexes: Object.fromEntries(
      Object.entries(snapshot.indexes)
        .filter(([name]) => !(name in uniqueIndexes) && name !== "idx_event_export_datastore_guid")
        .map(([name, sql]) => [name, sql.replace("project_member_deprecated", "project_member")]),
    ),
    views: Object.fromEntries(
      Object.entries(snapshot.views).filter(([name]) => !/^v_(block_)?tag/.test(name)),
    ),
  };
}
