/*
 * Tries copies of two databases in write-ahead-log mode, whose newest rows may not have reached
 * the main file. One is written to while it is copied, the other is taken from its folder without
 * having been closed; each copy is then opened and read to show that it is whole.
 */
import { copyFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { copyLiveDatabase, mergeLog } from "./copy-live-database.ts";

it("copies a database that never comes to rest", async () => {
  const folder = tempFolder();
  const database = new Database(join(folder, "live.db"));
  onTestFinished(() => void database.close());
  database.pragma("journal_mode = WAL");
  database.exec("CREATE TABLE note (text)");
  const insert = database.prepare("INSERT INTO note VALUES (?)");
  // The rows come to about 2 MB, so the backup runs over several turns of the event loop and the
  // writes below get in between.
  for (let index = 0; index < 500; index += 1) insert.run("x".repeat(4000));

  let isCopied = false;
  const goOnWriting = () => {
    if (isCopied) return;
    insert.run("new");
    setImmediate(goOnWriting);
  };
  setImmediate(goOnWriting);
  await copyLiveDatabase(join(folder, "live.db"), join(folder, "copy.db"));
  isCopied = true;
  const copy = new Database(join(folder, "copy.db"));
  onTestFinished(() => void copy.close());
  // Rows written before the copy took its view may be in it too, so the count has only a lower
  // bound.
  expect(copy.prepare("SELECT COUNT(*) FROM note").pluck().get()).toBeGreaterThanOrEqual(500);
  expect(copy.pragma("integrity_check", { simple: true })).toBe("ok");
});

it("makes one file of a database that was never closed, and leaves nothing beside that", async () => {
  const folder = tempFolder();
  const path = join(folder, "live.db");
  const database = new Database(path);
  onTestFinished(() => void database.close());
  database.pragma("journal_mode = WAL");
  database.exec("CREATE TABLE note (text); INSERT INTO note VALUES ('newest')");
  const stick = tempFolder();
  const vault = tempFolder();
  // Without the -shm file the source counts as not in use and is copied as plain files, log
  // included.
  for (const name of ["live.db", "live.db-wal"]) copyFileSync(join(folder, name), join(stick, name));

  await copyLiveDatabase(join(stick, "live.db"), join(vault, "copy.db"));
  mergeLog(join(vault, "copy.db"));
  expect([readdirSync(stick), readdirSync(vault)]).toEqual([["live.db", "live.db-wal"], ["copy.db"]]);
  const copy = new Database(join(vault, "copy.db"));
  onTestFinished(() => void copy.close());
  expect(copy.prepare("SELECT text FROM note").pluck().get()).toBe("newest");
});
