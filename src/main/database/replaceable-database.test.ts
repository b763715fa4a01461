import { existsSync, globSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished, vi } from "vitest";
import { announceAgain } from "./announce-replaced-database.ts";
import { ReplaceableDatabase } from "./replaceable-database.ts";
import { listSetAsideDatabases, setAsideDatabase } from "./set-aside-database.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";

const OPTIONS = { database: "eventstore.db", schemaType: "eventstore", content: "The history" };

function openInFolder() {
  const infrastructure = tempInfrastructure();
  const publish = vi.fn();
  const database = new ReplaceableDatabase(infrastructure, { publish }, OPTIONS);
  const path = infrastructure.connectionManager.getDatabasePath(OPTIONS.database);
  return { database, path, publish, infrastructure };
}

function execute(path: string, sql: string): void {
  const file = new Database(path);
  file.exec(sql);
  file.close();
}

it.each<[string, (path: string) => void]>([
  ["The history was empty.", (path) => writeFileSync(path, "")],
  ["The history was damaged.", (path) => writeFileSync(path, "no database at all ".repeat(500))],
  [
    "The history was damaged.",
    (path) => {
      execute(path, "CREATE TABLE events (id TEXT); PRAGMA user_version = 1");
      const bytes = readFileSync(path);
      writeFileSync(path, bytes.fill("x", 100, 4096));
    },
  ],
  [
    "The history came from a newer version of Kestrune.",
    (path) => execute(path, "CREATE TABLE events (id TEXT); PRAGMA user_version = 999"),
  ],
  ["The history was another program’s file.", (path) => execute(path, "CREATE TABLE songs (id TEXT)")],
])("tells that “%s” and goes on with a new file", async (fault, spoil) => {
  const { database, path, publish } = openInFolder();
  spoil(path);
  const spoilt = readFileSync(path);
  expect((await database.open()).all("SELECT * FROM events")).toEqual([]);
  const { keptPath, summary } = publish.mock.calls[0]![0].data;
  expect(summary).toBe(`${fault} Kestrune has begun a new one and kept the old file.`);
  expect(readFileSync(keptPath).equals(spoilt) || fault.includes("newer")).toBe(true);
});

it("tells of a damaged file before another takes its place: whoever ends in between hears of it again", async () => {
  const { database, path, publish } = openInFolder();
  const damaged = "no database at all ".repeat(500);
  writeFileSync(path, damaged);
  publish.mockImplementationOnce(() => {
    throw new Error("killed");
  });
  await expect(database.open()).rejects.toThrow("killed");
  expect(readFileSync(path, "utf8")).toBe(damaged);
  await database.open();
  expect(publish).toHaveBeenCalledTimes(2);
  expect(listSetAsideDatabases(path)).toHaveLength(1);
});

it("tells of it once more after a start that ended before a window could say it", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { database, path, publish } = openInFolder();
  writeFileSync(path, "no database at all ".repeat(500));
  await database.open();
  const tellAgain = () => announceAgain({ publish }, dirname(path));
  tellAgain();
  expect(publish).toHaveBeenCalledOnce();
  const [note] = globSync(join(dirname(path), "replaced-*"));
  utimesSync(note!, 0, 0);
  tellAgain();
  expect(publish.mock.calls[1]![0].data).toEqual(publish.mock.calls[0]![0].data);
  vi.runAllTimers();
  expect(existsSync(note!)).toBe(false);
});

it("keeps a sound file, and one that is only locked", async () => {
  const { database, path, publish, infrastructure } = openInFolder();
  const connection = await database.open();
  expect(await database.open()).toBe(connection);
  await infrastructure.connectionManager.closeConnection(OPTIONS.database);
  const other = new Database(path);
  other.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
  await expect(database.open()).rejects.toThrow("another program is using the file");
  other.close();
  expect(existsSync(path)).toBe(true);
  expect(publish).not.toHaveBeenCalled();
});

it("brings back what an older version had set aside, with what was written since", async () => {
  const infrastructure = tempInfrastructure();
  const { connectionManager, migrationManager } = infrastructure;
  const options = { database: "memory.db", schemaType: "memory", content: "The record" };
  const open = () => new ReplaceableDatabase(infrastructure, { publish: vi.fn() }, options).open();
  const path = connectionManager.getDatabasePath(options.database);
  const latest = migrationManager.getLatestVersion("memory");
  const addThread = (
    id: string,
  ) => `INSERT INTO agent_threads (id, creator_agent_id, vault_id, created_at, updated_at)
    VALUES ('${id}', 'agent', 'vault', '2026', '2026');
    INSERT INTO agent_messages (id, thread_id, role, content, created_at) VALUES ('of ${id}', '${id}', 'user', '', '2026');`;

  const last = await open();
  last.raw.exec(addThread("before"));
  connectionManager.refreshConnection(options.database);
  setAsideDatabase(path);
  const interim = await open();
  interim.raw.exec(`${addThread("since")} PRAGMA user_version = ${latest - 1}`);
  connectionManager.refreshConnection(options.database);

  for (const _start of ["first", "second"]) {
    const connection = await open();
    expect(connection.all("SELECT thread_id AS id FROM agent_messages ORDER BY id")).toEqual([
      { id: "before" },
      { id: "since" },
    ]);
    connectionManager.refreshConnection(options.database);
  }
});
