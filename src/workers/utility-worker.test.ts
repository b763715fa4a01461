/*
 * Tests the maintenance operations of the utility worker on a real SQLite file. The worker
 * function runs in the test's own thread over a connection that it caches, while `vault` is a
 * second connection to the same file that prepares it and looks at the outcome. Several tests
 * therefore depend on how two connections share one write-ahead log.
 */
import { existsSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { WorkerPayloadFactory } from "../main/core/workers/worker-payload-factory.ts";
import { tempFolder } from "../main/database/testing/temp-infrastructure.ts";
import utilityWorker from "./utility-worker.ts";

let dbPath: string;
let vault: Database.Database;
let stderr: ReturnType<typeof vi.fn>;

beforeEach(() => {
  // Keeps the worker's notices out of the test output and counts them.
  stderr = vi.spyOn(process.stderr, "write").mockReturnValue(true) as never;
  dbPath = join(tempFolder(), "vault.db");
  vault = new Database(dbPath);
  // Reads `vault` only when the test ends, so a connection that a test has put in its place is the
  // one closed.
  onTestFinished(() => {
    vault.close();
    vi.restoreAllMocks();
  });
});

/**
 * Gives only the `data` of the envelope. A failed operation rejects, which the tests on refusals
 * rely on.
 */
async function run(operation: string, params: Record<string, unknown> = {}): Promise<unknown> {
  const payload = WorkerPayloadFactory.createForTest("utility", { operation, params: { dbPath, ...params } });
  return (await utilityWorker(payload)).data;
}

/**
 * Writes 500 rows of 4000 characters each, about 2 MB, and deletes them again. That leaves many
 * free pages in the database and a long log beside it.
 */
function fillAndEmpty(): void {
  vault.pragma("journal_mode = WAL");
  vault.exec(`
    CREATE TABLE IF NOT EXISTS block (content TEXT);
    WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 500)
    INSERT INTO block SELECT hex(randomblob(2000)) FROM number;
    DELETE FROM block`);
}

const pragma = (name: string) => vault.pragma(name, { simple: true });

it("gives as many free pages back as it is asked to, where the file allows that", async () => {
  // Has to precede the first table: SQLite does not switch this on later without a full vacuum.
  vault.pragma("auto_vacuum = INCREMENTAL");
  fillAndEmpty();
  const freePages = pragma("freelist_count") as number;
  // Makes sure that there are more free pages than the 100 asked for, or the exact difference
  // below would prove nothing.
  expect(freePages).toBeGreaterThan(100);
  await expect(run("compactDatabase", { incrementalPages: 100 })).resolves.toEqual({
    incrementalReclaimed: true,
  });
  expect(pragma("freelist_count")).toBe(freePages - 100);
});

it("rebuilds a file that could not be compacted, and its size is final at once", async () => {
  fillAndEmpty();
  await expect(run("compactDatabase", { incrementalPages: 100 })).resolves.toEqual({
    incrementalReclaimed: false,
  });
  // Moves the pages from the log into the file first. Otherwise the size taken next would miss
  // them and the comparison would be with a file that is too small.
  await run("walCheckpoint");
  const sizeBefore = statSync(dbPath).size;
  await run("compactDatabase", { fullVacuum: true });
  expect(statSync(dbPath).size).toBeLessThan(sizeBefore / 10);
  expect(statSync(`${dbPath}-wal`).size).toBe(0);

  // The same kind of request that was answered with false before the full vacuum now succeeds, so
  // the rebuild has also made the file able to give pages back in steps.
  fillAndEmpty();
  await expect(run("compactDatabase", { incrementalPages: 9 })).resolves.toEqual({
    incrementalReclaimed: true,
  });
});

it("moves the log into the file", async () => {
  fillAndEmpty();
  await expect(run("walCheckpoint")).resolves.toMatchObject({ busy: false });
  // Without a mode the pages are copied but the log keeps its length. Only `TRUNCATE` brings it to
  // 0.
  expect(statSync(`${dbPath}-wal`).size).toBeGreaterThan(0);
  await run("walCheckpoint", { mode: "TRUNCATE" });
  expect(statSync(`${dbPath}-wal`).size).toBe(0);
});

it("cuts the log off only once nobody reads it, and keeps nobody waiting until then", async () => {
  fillAndEmpty();
  // Two rows, so that the reading is still unfinished after the first one and holds on to the log.
  vault.exec("INSERT INTO block VALUES ('read'), ('unread')");
  const rows = vault.prepare("SELECT content FROM block").iterate();
  rows.next();
  // The timer only ends the reading if the thread is free meanwhile.
  setTimeout(() => rows.return?.(), 50);
  await expect(run("walCheckpoint", { mode: "TRUNCATE" })).resolves.toMatchObject({ busy: false });
  expect(statSync(`${dbPath}-wal`).size).toBe(0);
});

it("optimises the full-text index", async () => {
  // The search for `a` has to find its one row afterwards: optimising merges the index and must
  // not change its answers.
  vault.exec("CREATE VIRTUAL TABLE fts_block USING fts5(content); INSERT INTO fts_block VALUES ('a'), ('b')");
  await run("optimizeDatabase");
  expect(vault.prepare("SELECT count(*) AS count FROM fts_block('a')").get()).toEqual({ count: 1 });
});

it("opens a database once", async () => {
  await run("walCheckpoint");
  await run("walCheckpoint");
  // Two operations but one notice, so the second has used the cached connection.
  expect(stderr).toHaveBeenCalledOnce();
  expect(JSON.parse(stderr.mock.lastCall![0])).toMatchObject({
    level: "debug",
    message: "[utilityWorker] Cached new connection",
    dbPath,
  });
});

it("never works on a file that another one has replaced, nor brings a deleted one back", async () => {
  await run("walCheckpoint");
  vault.close();
  // The log and its index go too, as they belong to the deleted file.
  for (const file of [dbPath, `${dbPath}-wal`, `${dbPath}-shm`]) rmSync(file, { force: true });
  // Opening a missing path would normally create an empty database, so the worker has to notice
  // the absence first.
  await expect(run("walCheckpoint")).rejects.toThrow("There is no database");
  expect(existsSync(dbPath)).toBe(false);

  vault = new Database(dbPath);
  // Puts a connection to this file into the worker's cache, which the replacement below then makes
  // stale.
  await run("walCheckpoint");
  const successor = new Database(`${dbPath}.new`);
  successor.exec("CREATE VIRTUAL TABLE fts_block USING fts5(content)");
  successor.close();
  vault.close();
  // The path stays the same but now leads to another file, which only the file's id gives away.
  renameSync(`${dbPath}.new`, dbPath);
  for (const companion of ["-wal", "-shm"]) rmSync(dbPath + companion, { force: true });
  vault = new Database(dbPath);
  vault.pragma("journal_mode = WAL");
  // This row is still in the new file's log when the worker closes its stale connection. Neither
  // the log nor the row may be lost by that.
  vault.exec("INSERT INTO fts_block VALUES ('written since')");
  await run("optimizeDatabase");
  expect(existsSync(`${dbPath}-wal`)).toBe(true);
  expect(vault.prepare("SELECT content FROM fts_block").all()).toEqual([{ content: "written since" }]);
});

it("refuses what it does not know, without touching the file", async () => {
  // An unknown name fails at the lookup, before a connection is opened. The two requests below get
  // a connection and are refused by the operation.
  await expect(run("dropEverything")).rejects.toThrow("Unknown operation: dropEverything");
  await expect(run("walCheckpoint", { mode: "FULL); DROP TABLE block" })).rejects.toThrow();
  // To SQLite a count below 1 means the whole free list, so 0 would not be a harmless request.
  await expect(run("compactDatabase", { incrementalPages: 0 })).rejects.toThrow();
});

it("begins the next log itself, so that nobody else waits for the disk", async () => {
  fillAndEmpty();
  vault.pragma("user_version = 7");
  await run("walCheckpoint", { mode: "TRUNCATE", beginsNextLog: true });
  // After the truncation the log would be empty, so its size shows that the worker has written to
  // it again. That write must leave the version at 7.
  expect(statSync(`${dbPath}-wal`).size).toBeGreaterThan(0);
  expect(pragma("user_version")).toBe(7);

  fillAndEmpty();
  const fullSize = statSync(`${dbPath}-wal`).size;
  await run("walCheckpoint", { beginsNextLog: true });
  vault.exec("INSERT INTO block VALUES ('next')");
  // Fewer than 10 pages in the log mean that writing has started again at its beginning. The file
  // keeps its full size because the old content is overwritten and not cut off.
  expect(vault.pragma("wal_checkpoint(PASSIVE)")).toMatchObject([
    { log: expect.toSatisfy((pages) => pages < 10) },
  ]);
  expect(statSync(`${dbPath}-wal`).size).toBe(fullSize);
});
