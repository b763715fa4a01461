/*
 * Covers two states of the registry on a real folder: emptied beside existing vaults, which is
 * refused, and with incomplete tables, which is repaired.
 */
import { mkdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { addRow } from "../../database/testing/add-row.ts";
import { schemaSnapshot } from "../../database/testing/schema-snapshot.ts";
import { actorsDatabasePath } from "../migration/detect-vault-migrations.ts";
import { ensureActorsDatabase } from "./ensure-actors-database.ts";
import { tempUserData } from "./testing/temp-user-data.ts";

it("never takes an emptied registry for a new one while there are vaults", async () => {
  const { folder, api } = tempUserData();
  const path = actorsDatabasePath(folder);
  // A killed first launch leaves the same 0 bytes. Only the vault folder made below tells the two
  // cases apart.
  writeFileSync(path, "");
  mkdirSync(join(folder, "config/vaults/vault-1a"), { recursive: true });

  await expect(ensureActorsDatabase(api, folder)).rejects.toMatchObject({ code: "ACTORS_DB_CORRUPTED" });
  // The refusal must come before any write, so the file is still as it was.
  expect(statSync(path).size).toBe(0);
});

it("repairs tables that lack columns, with all agents and without tasks that cannot run", async () => {
  const { folder, api } = tempUserData();
  // The first call creates a sound registry, whose schema is the measure for the repaired one.
  await ensureActorsDatabase(api, folder);
  const actors = api.get("actors.db");
  const schema = schemaSnapshot(actors.raw);
  addRow(actors, "agents", { id: "helper" });
  // The index goes first, since SQLite refuses to drop a column that is indexed. The task keeps
  // only an id and a text, too little to run it.
  actors.raw.exec(`
    DROP INDEX idx_agents_vault_id;
    ALTER TABLE agents DROP COLUMN vault_id;
    DROP TABLE scheduled_tasks;
    CREATE TABLE scheduled_tasks (id TEXT PRIMARY KEY, task TEXT);
    INSERT INTO scheduled_tasks VALUES ('nightly', 'old');
    INSERT INTO scheduled_task_executions (scheduled_task_id, success, executed_at, duration_ms)
      VALUES ('nightly', 1, 1, 1);
    -- Left by a repair that was cut off
    CREATE TABLE scheduled_tasks_new (id TEXT PRIMARY KEY);`);

  // The file has content now, so this call takes the way of an existing registry and then repairs
  // it.
  await ensureActorsDatabase(api, folder);

  expect(schemaSnapshot(actors.raw)).toEqual(schema);
  expect(actors.all("SELECT id FROM agents")).toEqual([{ id: "helper" }]);
  // The task is dropped together with its record of executions, while the agent above survives.
  expect(actors.all("SELECT id FROM scheduled_tasks")).toEqual([]);
  expect(actors.all("SELECT id FROM scheduled_task_executions")).toEqual([]);
});
