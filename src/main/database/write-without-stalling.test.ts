import Database from "better-sqlite3";
import { expect, it, onTestFinished, vi } from "vitest";
import type { LongWrite } from "../../../shared/channels/vault.ts";
import { whileAwaited } from "../core/events/awaited-work.ts";
import { beginLongWrite } from "./long-writes.ts";
import { followWaiting } from "./people-waiting.ts";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";
import { writeWithoutStalling } from "./write-without-stalling.ts";

const MINUTE_MS = 60_000;
const IMPORT: LongWrite = { work: "import", source: "Mail" };

/** A database that somebody else has locked. */
function openLocked() {
  const { connectionManager } = tempInfrastructure();
  const notes = connectionManager.getConnection("notes.db");
  notes.run("CREATE TABLE notes (text TEXT)");
  const path = notes.raw.name;
  const other = new Database(path);
  other.exec("BEGIN IMMEDIATE");
  return {
    connectionManager,
    notes,
    path,
    add: (text: string) =>
      writeWithoutStalling(
        () => connectionManager.getConnection("notes.db"),
        (connection) => connection.run("INSERT INTO notes VALUES (?)", text),
      ),
    list: () => notes.all<{ text: string }>("SELECT text FROM notes").map(({ text }) => text),
    unlock: () => void other.close(),
  };
}

/** Lets the clock jump ahead. */
function pass(ms: number): void {
  const now = performance.now.bind(performance);
  vi.spyOn(performance, "now").mockImplementation(() => now() + ms);
  onTestFinished(() => void vi.restoreAllMocks());
}

it("lets other work go on while another program holds the lock, and writes once it is free", async () => {
  const { notes, add, list, unlock } = openLocked();
  const written = add("kept");
  // The timer only ends the lock if the thread is free meanwhile.
  setTimeout(unlock, 50);
  await written;
  expect(list()).toEqual(["kept"]);
  expect(notes.raw.pragma("busy_timeout", { simple: true })).toBe(5000);
});

it("waits for an import to its end, however long that takes, and keeps the order of the changes", async () => {
  const { path, add, list, unlock } = openLocked();
  const end = beginLongWrite(path, IMPORT);
  const changes = ["first", "second", "third"].map(add);
  pass(5 * MINUTE_MS);
  await new Promise((resolve) => setTimeout(resolve, 300));
  unlock();
  end();
  changes.push(add("fourth"));
  await Promise.all(changes);
  expect(list()).toEqual(["first", "second", "third", "fourth"]);
});

it("gives up a change when nobody knows who holds the lock for so long, and goes on with the next ones", async () => {
  const { add, list, unlock } = openLocked();
  const lost = add("lost");
  pass(MINUTE_MS);
  await expect(lost).rejects.toMatchObject({ code: "SQLITE_BUSY" });
  const kept = add("kept");
  setTimeout(unlock, 300);
  await kept;
  expect(list()).toEqual(["kept"]);
});

it("writes what waits before its database closes", async () => {
  const { connectionManager, path, add, unlock } = openLocked();
  const change = add("kept");
  setTimeout(unlock, 50);
  await connectionManager.closeConnection("notes.db");
  await change;
  const file = new Database(path);
  expect(file.prepare("SELECT text FROM notes").pluck().all()).toEqual(["kept"]);
  file.close();
});

it("tells for what somebody waits who has asked for the change, after a moment and until it is made", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const told = vi.fn();
  onTestFinished(followWaiting(told));
  const { path, add, unlock } = openLocked();
  const end = beginLongWrite(path, IMPORT);
  const unasked = add("unasked");
  vi.advanceTimersByTime(MINUTE_MS);
  const asked = whileAwaited(() => add("asked"));
  vi.advanceTimersByTime(500);
  expect(told).not.toHaveBeenCalled();
  vi.advanceTimersByTime(MINUTE_MS);
  expect(told.mock.calls).toEqual([[IMPORT]]);
  unlock();
  end();
  await Promise.all([unasked, asked]);
  expect(told.mock.calls).toEqual([[IMPORT], [null]]);
});
