import { spawn } from "node:child_process";
import { cpSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { initializeDatabaseInfrastructure } from "./initialize-database-infrastructure.ts";
import { actorsMigrations } from "./schemas/actors/actors-migrations.ts";
import { schemaSnapshot } from "./testing/schema-snapshot.ts";
import { tempFolder } from "./testing/temp-infrastructure.ts";

function startDoomedProcess(...parameters: string[]) {
  return spawn(process.execPath, [join(import.meta.dirname, "testing/doomed-process.ts"), ...parameters], {
    stdio: ["ignore", "pipe", "inherit"],
  });
}

/** Has the same work killed after each of these statements, each time in a new copy of the folder. */
function killAfter(statements: readonly string[], task: string, original: string): Promise<string[]> {
  const copies = tempFolder();
  return Promise.all(
    statements.map(async (statement, index) => {
      const folder = join(copies, String(index));
      cpSync(original, folder, { recursive: true });
      const child = startDoomedProcess(task, folder, statement);
      child.stdout.resume();
      const signal = await new Promise((resolve) => child.on("exit", (_code, signal) => resolve(signal)));
      expect(signal, statement).toBe("SIGKILL");
      return folder;
    }),
  );
}

/** Starts again after the kill, as the application would. */
async function openActors(folder: string) {
  const { connectionManager, migrationManager } = initializeDatabaseInfrastructure({ appDataPath: folder });
  const result = await migrationManager.migrate("actors.db", "actors");
  expect(result).toMatchObject({ success: true, currentVersion: actorsMigrations.length });
  const connection = connectionManager.getConnection("actors.db");
  const state = {
    vaults: connection.all("SELECT id, owner_id, active FROM vaults"),
    agents: connection.all("SELECT id, model FROM agents"),
    schema: schemaSnapshot(connection.raw),
  };
  await connectionManager.closeAllConnections();
  return state;
}

describe("a process that is killed", { timeout: 30_000 }, () => {
  beforeEach(() => {
    vi.spyOn(console, "info").mockImplementation(() => {});
  });

  it("loses no row and no table in the middle of a migration", async () => {
    const original = tempFolder();
    const { connectionManager, migrationManager } = initializeDatabaseInfrastructure({
      appDataPath: original,
    });
    migrationManager.registerMigrations("early", actorsMigrations.slice(0, 3));
    await migrationManager.migrate("actors.db", "early");
    connectionManager.getRawConnection("actors.db").exec(`
      INSERT INTO users (id, email, created_at, updated_at, active) VALUES ('ann', 'ann@localhost', 1, 1, 1);
      INSERT INTO vaults VALUES ('letters', 'Letters', '/vaults/letters', 'ann', 1, 1);
      INSERT INTO agents (id, name, model, created_at, updated_at) VALUES ('helper', 'Helper', 'a:model', 1, 1);`);
    await connectionManager.closeAllConnections();

    const folders = await killAfter(
      [
        "INSERT INTO vaults_new",
        "DROP TABLE vaults",
        "ALTER TABLE vaults ADD COLUMN active",
        "DROP TABLE scheduled_tasks",
        "INSERT INTO agents_new",
        "DROP TABLE agents",
      ],
      "migrate",
      original,
    );

    const expected = await openActors(original);
    expect(expected.vaults).toEqual([{ id: "letters", owner_id: "ann", active: 1 }]);
    expect(expected.agents).toEqual([{ id: "helper", model: "a:model" }]);
    for (const folder of folders) expect(await openActors(folder)).toEqual(expected);
  });

  it("leaves a new actors database that the next start completes", async () => {
    const original = tempFolder();
    const folders = await killAfter(
      ["CREATE TABLE IF NOT EXISTS users", "CREATE INDEX IF NOT EXISTS idx_agents_vault_id"],
      "create",
      original,
    );
    const expected = await openActors(original);
    for (const folder of folders) expect(await openActors(folder)).toEqual(expected);
  });

  it("keeps every row that it was told is stored", async () => {
    const folder = tempFolder();
    const child = startDoomedProcess("write", folder);
    let output = "";
    child.stdout.setEncoding("utf8").on("data", (text) => {
      output += text;
      if (output.length > 5000) child.kill("SIGKILL");
    });
    await new Promise((resolve) => child.on("close", resolve));

    const { connectionManager } = initializeDatabaseInfrastructure({ appDataPath: folder });
    const raw = connectionManager.getRawConnection("notes.db");
    const confirmed = Number(output.trimEnd().split("\n").at(-1));
    expect(confirmed).toBeGreaterThan(100);
    expect(raw.prepare("SELECT count(*) FROM note").pluck().get()).toBeGreaterThanOrEqual(confirmed);
    expect(raw.pragma("integrity_check", { simple: true })).toBe("ok");
    raw.close();
  });
});
