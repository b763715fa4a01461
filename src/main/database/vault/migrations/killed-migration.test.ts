/*
 * Kills real migrations with SIGKILL at chosen statements and checks that the vault is then as
 * before and can still be migrated. One migration is first watched in this process to list the
 * statements it runs. Their positions give the moments at which child processes, working on copies
 * of the same early vault, have to die.
 */
import { spawn } from "node:child_process";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { QueryConnection } from "../../connection/query-connection.ts";
import { schemaSnapshot } from "../../testing/schema-snapshot.ts";
import { tempFolder } from "../../testing/temp-infrastructure.ts";
import { migrationLogger } from "./migrate-vault-batch.ts";
import { runMigrationPipelineTask } from "./run-migration-pipeline-task.ts";
import { fillEarlyVault } from "./testing/early-vault.ts";
import { earlyVault, openVault } from "./testing/open-vault.ts";
import { planFor } from "./testing/plan-for.ts";
import { vaultContents } from "./testing/vault-contents.ts";

const SPREAD_KILLS = 10;

beforeEach(() => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(migrationLogger, "log").mockImplementation(() => {});
});

it("leaves a vault as it was, wherever its process is killed", { timeout: 60_000 }, async () => {
  const folder = tempFolder();
  const original = join(folder, "original.db");
  fillEarlyVault(earlyVault(0, original));
  const copy = (name: string) => {
    copyFileSync(original, join(folder, name));
    return join(folder, name);
  };
  // Opened the same way as the killed copies, so that whatever opening does shows on both sides.
  const untouched = stateOf(openVault(copy("untouched.db")));
  const statements = await statementsOfMigrating(copy("observed.db"));
  // The index equals the number of statements before it, so this kill comes just before the number
  // 7 is written. The `1 +` below instead kills right after the statement found.
  const betweenStepAndNumber = statements.indexOf("PRAGMA user_version = 7");
  const dangerous = ["DROP TABLE block", "ALTER TABLE block_new", "ALTER TABLE augmentation_jobs RENAME"];
  const moments = [
    betweenStepAndNumber,
    ...dangerous.map((start) => 1 + statements.findIndex((sql) => sql.startsWith(start))),
    ...Array.from(
      { length: SPREAD_KILLS },
      (_, index) => 1 + Math.floor((index * statements.length) / SPREAD_KILLS),
    ),
    statements.length - 1,
  ];
  // A statement that is no longer run gives 1 + -1 = 0, and its dangerous moment would go
  // untested.
  expect(moments).not.toContain(0);

  const paths = moments.map((_, index) => copy(`killed-${index}.db`));
  await Promise.all(moments.map((count, index) => killAfter(count, paths[index]!)));

  for (const path of paths) {
    expect(stateOf(openVault(path))).toEqual(untouched);
    expect(await migrate(path)).toMatchObject({ success: true });
  }
});

async function statementsOfMigrating(path: string): Promise<string[]> {
  const run = vi.spyOn(QueryConnection.prototype, "run");
  await migrate(path);
  const statements = run.mock.calls.map(([sql]) => String(sql).trim());
  run.mockRestore();
  return statements;
}

const migrate = (dbPath: string) => runMigrationPipelineTask(planFor({ dbPath, currentVersion: 0 }));

async function killAfter(statements: number, path: string): Promise<void> {
  const script = join(import.meta.dirname, "testing/doomed-migration.ts");
  const child = spawn(process.execPath, [script, path, String(statements)], { stdio: "ignore" });
  // The signal's name is null if the process ends by itself, so a migration that outruns its kill
  // fails the test.
  const signal = await new Promise((resolve) => child.on("exit", (_code, name) => resolve(name)));
  expect(signal).toBe("SIGKILL");
}

function stateOf(vault: QueryConnection) {
  return { contents: vaultContents(vault), schema: schemaSnapshot(vault.raw) };
}
