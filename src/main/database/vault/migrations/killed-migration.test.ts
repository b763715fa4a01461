import { spawn } from "node:child_process";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { QueryConnection } from "../../connection/query-connection.ts";
import { schemaSnapshot } from "../../testing/schema-snapshot.ts";
import { tempFolder } from "../../testing/temp-infrastructure.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";
import { createWorkerDatabaseApiShim } from "./migrate-vault-batch.ts";
import { runVaultMigrationSteps } from "./run-vault-migration-steps.ts";
import { fillEarlyVault } from "./testing/early-vault.ts";
import { earlyVault, openVault } from "./testing/open-vault.ts";
import { vaultContents } from "./testing/vault-contents.ts";

const SPREAD_KILLS = 10;

beforeEach(() => {
  vi.spyOn(console, "info").mockImplementation(() => {});
});

it("leaves each migration done or untouched, wherever its process is killed", {
  timeout: 60_000,
}, async () => {
  const folder = tempFolder();
  const original = join(folder, "original.db");
  fillEarlyVault(earlyVault(0, original));
  const copy = (name: string) => {
    copyFileSync(original, join(folder, name));
    return join(folder, name);
  };
  const statements = await statementsOfMigrating(openVault(copy("observed.db")));
  const betweenStepAndNumber = statements.indexOf("PRAGMA user_version = 7");
  const dangerous = ["DROP TABLE block", "ALTER TABLE block_new", "ALTER TABLE augmentation_jobs RENAME"];
  const moments = [
    betweenStepAndNumber,
    ...dangerous.map((start) => 1 + statements.findIndex((sql) => sql.startsWith(start))),
    ...Array.from(
      { length: SPREAD_KILLS },
      (_, index) => 1 + Math.floor((index * statements.length) / SPREAD_KILLS),
    ),
  ];
  expect(moments).not.toContain(0);

  const killed = await Promise.all(
    moments.map(async (count, index) => {
      const path = copy(`killed-${index}.db`);
      await killAfter(count, path);
      return openVault(path);
    }),
  );

  const reached = killed.map((vault) => vault.raw.pragma("user_version", { simple: true }) as number);
  expect(new Set(reached).size).toBeGreaterThan(7);
  for (const [index, vault] of killed.entries()) {
    const undisturbed = openVault(copy(`undisturbed-${index}.db`));
    await migrate(undisturbed, reached[index]);
    expect(stateOf(vault)).toEqual(stateOf(undisturbed));
    expect(await migrate(vault)).toMatchObject({
      success: true,
      currentVersion: CURRENT_VAULT_SCHEMA_VERSION,
    });
  }
});

async function statementsOfMigrating(vault: QueryConnection): Promise<string[]> {
  const run = vi.spyOn(QueryConnection.prototype, "run");
  await migrate(vault);
  const statements = run.mock.calls.map(([sql]) => String(sql).trim());
  run.mockRestore();
  return statements;
}

function migrate(vault: QueryConnection, targetVersion?: number) {
  return runVaultMigrationSteps(createWorkerDatabaseApiShim(vault), "", targetVersion);
}

async function killAfter(statements: number, path: string): Promise<void> {
  const script = join(import.meta.dirname, "testing/doomed-migration.ts");
  const child = spawn(process.execPath, [script, path, String(statements)], { stdio: "ignore" });
  const signal = await new Promise((resolve) => child.on("exit", (_code, name) => resolve(name)));
  expect(signal).toBe("SIGKILL");
}

function stateOf(vault: QueryConnection) {
  // Every vault has its own random salt there.
  const { vault_settings, ...contents } = vaultContents(vault);
  return { contents, settings: vault_settings?.length, schema: schemaSnapshot(vault.raw) };
}
