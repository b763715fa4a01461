/*
 * Checks what survives on disk when a process dies by SIGKILL, which leaves it no chance to clean
 * up. A child process does the work on a folder and is killed at a chosen statement or after some
 * output. The test then opens the folder through a new infrastructure and compares schema and rows
 * with those of an undisturbed run.
 */
import { spawn } from "node:child_process";
import { cpSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { initializeDatabaseInfrastructure } from "./initialize-database-infrastructure.ts";
import { addRow } from "./testing/add-row.ts";
import { schemaSnapshot } from "./testing/schema-snapshot.ts";
import { storedRows } from "./testing/stored-rows.ts";
import { tempFolder } from "./testing/temp-infrastructure.ts";

function startDoomedProcess(...parameters: string[]) {
  // Standard output is piped because one test reads confirmations from it; errors of the child go
  // straight to the test's own output.
  return spawn(process.execPath, [join(import.meta.dirname, "testing/doomed-process.ts"), ...parameters], {
    stdio: ["ignore", "pipe", "inherit"],
  });
}

/** Has the same work killed after each of these statements, each time in a new copy of the folder. */
function killAfter(
  statements: readonly string[],
  original: string,
  task: string,
  ...parameters: string[]
): Promise<string[]> {
  const copies = tempFolder();
  return Promise.all(
    statements.map(async (statement, index) => {
      const folder = join(copies, String(index));
      cpSync(original, folder, { recursive: true });
      const child = startDoomedProcess(task, folder, statement, ...parameters);
      // Nobody reads this output, but it has to be drained, or a full pipe could block the child
      // before it reaches its statement.
      child.stdout.resume();
      const signal = await new Promise((resolve) => child.on("exit", (_code, signal) => resolve(signal)));
      // Proves that the statement was reached. A child that ended by itself has a null signal, and
      // the message then names the statement that never came up.
      expect(signal, statement).toBe("SIGKILL");
      return folder;
    }),
  );
}

/** Starts again after the kill, as the application would. */
async function contentsOf(folder: string, database: string, schemaType: string) {
  const { connectionManager, migrationManager } = initializeDatabaseInfrastructure({
    appDataPath: folder,
    vaultsBasePath: folder,
  });
  // Migrating is part of reading: an interrupted file has to reach the latest version before its
  // contents can be compared.
  expect(await migrationManager.migrate(database, schemaType)).toMatchObject({
    success: true,
    currentVersion: migrationManager.getLatestVersion(schemaType),
  });
  const connection = connectionManager.getConnection(database);
  const contents = { schema: schemaSnapshot(connection.raw), rows: storedRows(connection) };
  await connectionManager.closeAllConnections();
  return contents;
}

describe("a process that is killed", { timeout: 30_000 }, () => {
  beforeEach(() => {
    for (const method of ["info", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  });

  it.each([
    {
      schemaType: "actors",
      version: 3,
      statements: [
        "INSERT INTO vaults_new",
        "DROP TABLE vaults",
        "ALTER TABLE vaults ADD COLUMN active",
        "DROP TABLE scheduled_tasks",
        "INSERT INTO agents_new",
        "DROP TABLE agents",
      ],
    },
    {
      schemaType: "agent-receipts",
      version: 3,
      statements: ["INSERT OR IGNORE INTO action_invocations", "DROP TABLE agent_run_receipt_steps"],
    },
    { schemaType: "agent-workspace", version: 1, statements: ["CREATE UNIQUE INDEX"] },
    { schemaType: "eventstore", version: 1, statements: ["CREATE TABLE IF NOT EXISTS event_blobs"] },
    { schemaType: "memory", version: 1, statements: ["ALTER TABLE agent_messages"] },
    {
      schemaType: "semantic",
      version: 1,
      statements: ["ALTER TABLE semantic_items", "UPDATE semantic_items", "UPDATE semantic_collections"],
    },
  ])("loses no row and no table in the middle of migrating $schemaType", async (database) => {
    const { schemaType, version, statements } = database;
    // Only the semantic database gets a name that carries a vault id, matching the folder created
    // below.
    const name = schemaType === "semantic" ? "vault-1a-semantic.db" : `${schemaType}.db`;
    const original = tempFolder();
    mkdirSync(join(original, "vault-1a"));
    const { connectionManager, migrationManager } = initializeDatabaseInfrastructure({
      appDataPath: original,
      vaultsBasePath: original,
    });
    // Registering the first steps under a schema type of their own stops the migration early. For
    // actors, slice(0, 3) gives versions 1 to 3, and the later steps are left for the child.
    migrationManager.registerMigrations(
      "early",
      migrationManager.getMigrations(schemaType).slice(0, version),
    );
    await migrationManager.migrate(name, "early");
    const connection = connectionManager.getConnection(name);
    // Each table gets a row, so that one lost in a rebuild shows up in the comparison.
    for (const table of Object.keys(storedRows(connection))) addRow(connection, table);
    // The folder is copied next, so the connections are closed first and the files are complete
    // and at rest.
    await connectionManager.closeAllConnections();

    const folders = await killAfter(statements, original, "migrate", name, schemaType);

    // Must come after the kills: contentsOf migrates the original in place, and copies taken later
    // would have nothing left to interrupt.
    const expected = await contentsOf(original, name, schemaType);
    for (const folder of folders) expect(await contentsOf(folder, name, schemaType)).toEqual(expected);
  });

  it("leaves a new actors database that the next start completes", async () => {
    const original = tempFolder();
    // The original folder is empty here, so each child creates the database from nothing.
    const folders = await killAfter(
      ["CREATE TABLE IF NOT EXISTS users", "CREATE INDEX IF NOT EXISTS idx_agents_vault_id"],
      original,
      "create",
    );
    const expected = await contentsOf(original, "actors.db", "actors");
    for (const folder of folders) expect(await contentsOf(folder, "actors.db", "actors")).toEqual(expected);
  });

  it("keeps every row that it was told is stored", async () => {
    const folder = tempFolder();
    const child = startDoomedProcess("write", folder);
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
      // Kills at an arbitrary moment of the writing, once enough confirmations have arrived for
      // the check below.
      if (output.length > 5000) child.kill("SIGKILL");
    });
    // Waits for close and not exit, since output may still be in the pipe when the process is
    // already gone.
    await new Promise((resolve) => child.on("close", resolve));

    const { connectionManager } = initializeDatabaseInfrastructure({ appDataPath: folder });
    const raw = connectionManager.getRawConnection("notes.db");
    const confirmed = Number(output.trimEnd().split("\n").at(-1));
    expect(confirmed).toBeGreaterThan(100);
    // More rows than confirmed are fine: the kill may fall between storing a row and reporting it.
    // Fewer would mean that a confirmed row was lost.
    expect(raw.prepare("SELECT count(*) FROM note").pluck().get()).toBeGreaterThanOrEqual(confirmed);
    expect(raw.pragma("integrity_check", { simple: true })).toBe("ok");
    raw.close();
  });
});
