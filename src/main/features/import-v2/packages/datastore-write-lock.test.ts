/*
 * Tests the lock file that lets one writer at a time into a datastore folder: who gets it, when a
 * lock left behind counts as dead, and what the event trace says afterwards. Rivals are played by
 * this thread, by worker threads and by a child process that is killed on purpose. Other cases
 * write a lock file by hand, with a process id and a time chosen to look alive or dead. Faults and
 * the clock are shared by the tests, so both are reset after each one.
 */
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { uptime } from "node:os";
import { basename, join } from "node:path";
import { Worker } from "node:worker_threads";
import { afterEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { acquireDatastoreLock, inspectDatastoreLock, LockBusyError } from "./datastore-write-lock.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { readDatastoreEvents } from "./event-trace.ts";
import { faultInjector } from "./fault-injector.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { datastoreFolder } from "./testing/datastore-folder.ts";
import { runDoomedWriter } from "./testing/run-doomed-writer.ts";

const lockOf = (folder: string) => join(folder, ".import-writer.lock");
/**
 * Later than the machine's start and, normally, this process's, so that a lock with this time is
 * not dead by its age.
 */
const now = () => new Date().toISOString();
/**
 * Meant to be an id that no running process has.
 */
const NO_PROCESS = 999_999_999;

function writeLock(folder: string, holder: unknown): void {
  // A string is written as it is, which lets a test lay down text that is not a valid lock.
  writeFileSync(lockOf(folder), typeof holder === "string" ? holder : JSON.stringify(holder));
}

async function startThreads(count: number): Promise<Worker[]> {
  const script = new URL("./testing/lock-contender.ts", import.meta.url);
  const threads = Array.from({ length: count }, () => new Worker(script));
  // Registered before the wait below, so the threads are ended even if one of them never gets
  // ready.
  onTestFinished(async () => void (await Promise.all(threads.map((thread) => thread.terminate()))));
  // The first message of each thread says that it is up. Without this wait the threads would start
  // at different times and hardly compete.
  await Promise.all(threads.map((thread) => once(thread, "message")));
  return threads;
}

async function tryToLock(thread: Worker, folder: string): Promise<string> {
  // Listens before it posts, so the answer can't come unheard.
  const answer = once(thread, "message");
  thread.postMessage(folder);
  return (await answer)[0];
}

afterEach(() => {
  faultInjector.reset();
  vi.useRealTimers();
});

describe("the writer lock of a datastore", () => {
  it("admits one writer at a time, in this thread and in others", async () => {
    const folder = tempFolder();
    const guid = basename(folder);
    const [thread] = await startThreads(1);
    const lock = await acquireDatastoreLock(folder, { importId: "import-1" });
    const text = readFileSync(lockOf(folder), "utf8");
    expect(text).toBe(
      JSON.stringify({ pid: process.pid, importId: "import-1", acquiredAt: lock.acquiredAt }),
    );

    // Within the thread that holds the lock the error has no holder. The other thread below names
    // the process and the import.
    await expect(acquireDatastoreLock(folder, { importId: "import-2" })).rejects.toThrow(
      new LockBusyError(guid, null),
    );
    expect(await tryToLock(thread as Worker, folder)).toBe(
      `Datastore ${guid} lock is held by pid=${process.pid} importId=import-1`,
    );
    // Neither refused attempt may have touched the file.
    expect(readFileSync(lockOf(folder), "utf8")).toBe(text);

    await lock.release();
    expect(await inspectDatastoreLock(folder)).toEqual({ present: false, stale: false, holder: null });
    expect(await tryToLock(thread as Worker, folder)).toBe("acquired");
    // The lock belongs to the other thread by now. A second release by the former owner must leave
    // it in place.
    await lock.release();
    expect(existsSync(lockOf(folder))).toBe(true);
  });

  it("passes from a killed process to exactly one of those who want it", async () => {
    const parent = tempFolder();
    const threads = await startThreads(6);
    // A race may go well by chance, so it is run fifteen times, each in a folder of its own with a
    // fresh dead lock.
    for (let round = 0; round < 15; round += 1) {
      const folder = join(parent, `${round}`);
      mkdirSync(folder);
      writeLock(folder, { pid: NO_PROCESS, importId: "import-1", acquiredAt: now() });
      const answers = await Promise.all(threads.map((thread) => tryToLock(thread, folder)));
      expect(answers.filter((answer) => answer === "acquired")).toHaveLength(1);
      // The losers must leave no files of their own behind, only the trace and the winner's lock.
      expect(readdirSync(folder).toSorted()).toEqual([".events.log", ".import-writer.lock"]);
    }
  });

  // The two ends of the time a lock is held: just taken, and just about to be given back.
  it.each([FAULT_LABELS.LOCK_ACQUIRED, FAULT_LABELS.LOCK_BEFORE_RELEASE])(
    "is broken when its process was killed at %s, and the trace tells whose it was",
    async (killAt) => {
      const { datastoreDir, commit } = datastoreFolder();
      commit(1, { kept: "added" });
      await ensureResourceIndex({ datastoreDir });
      const pid = await runDoomedWriter("commit", datastoreDir, killAt);
      // Looking reports the lock as stale but doesn't break it. That is left to the next one who
      // acquires it.
      expect(await inspectDatastoreLock(datastoreDir)).toMatchObject({ stale: true, holder: { pid } });

      await (await acquireDatastoreLock(datastoreDir, { importId: "import-2" })).release();
      // Only the last three count, as the folder's trace may hold earlier events.
      expect((await readDatastoreEvents(datastoreDir)).slice(-3)).toMatchObject([
        { type: "lock-stale-broken", priorHolder: { importId: "doomed", pid } },
        { type: "lock-acquired", importId: "import-2", pid: process.pid },
        { type: "lock-released", importId: "import-2", pid: process.pid },
      ]);
    },
  );

  it.each(["", "{}", '{"pid":"1","importId":"a","acquiredAt":"b"}'])(
    "breaks the unreadable lock %j",
    async (text) => {
      const folder = tempFolder();
      writeLock(folder, text);
      await acquireDatastoreLock(folder, { importId: "import-1" });
      const [broken] = await readDatastoreEvents(folder);
      // The third text has an `importId` of "a", yet null is expected: a holder that is invalid in
      // one field is not used in part.
      expect(broken).toMatchObject({ priorHolder: { pid: null, importId: null, acquiredAt: null } });
    },
  );

  it("knows that a lock from before the machine's start is dead, whoever has its process id now", async () => {
    const folder = tempFolder();
    // The parent process stands for a living one that is not this one.
    const holder = { pid: process.ppid, importId: "import-1", acquiredAt: now() };
    writeLock(folder, holder);
    await expect(acquireDatastoreLock(folder, { importId: "import-2" })).rejects.toMatchObject({ holder });

    // `uptime` is in seconds. Now less the uptime is the machine's start, and another 60,000 ms
    // puts the lock a minute before it. The process id is the same as above, so the time alone
    // makes it dead.
    const beforeStart = new Date(Date.now() - uptime() * 1000 - 60_000).toISOString();
    writeLock(folder, { ...holder, acquiredAt: beforeStart });
    await acquireDatastoreLock(folder, { importId: "import-2" });
  });

  it("is dead when an earlier process with this one's id has left it", async () => {
    const folder = tempFolder();
    // A minute before this process began, so this process can't have taken the lock although the
    // id is its own.
    const acquiredAt = new Date(performance.timeOrigin - 60_000).toISOString();
    writeLock(folder, { pid: process.pid, importId: "import-1", acquiredAt });
    expect(await inspectDatastoreLock(folder)).toMatchObject({ stale: true });
    await acquireDatastoreLock(folder, { importId: "import-2" });

    // The clock is put back to before the start of this process.
    vi.useFakeTimers({ toFake: ["Date"], now: performance.timeOrigin - 60_000 });
    const other = tempFolder();
    await acquireDatastoreLock(other, { importId: "import-1" });
    // The file now holds a time before this process began, just like the dead lock above. It is
    // still held, so the time alone must not condemn it.
    expect(await inspectDatastoreLock(other)).toMatchObject({ stale: false });
  });

  it("is left behind by a failure right after it was taken or before it is given back", async () => {
    const folder = tempFolder();
    faultInjector.configure({ throwAt: [FAULT_LABELS.LOCK_BEFORE_RELEASE] });
    const lock = await acquireDatastoreLock(folder, { importId: "import-1" });
    await expect(lock.release()).rejects.toThrow("Fault injected at label: write-path:lock-before-release");
    // The release failed before the file was gone, so the lock still stands in this process's
    // name.
    await expect(acquireDatastoreLock(folder, { importId: "import-2" })).rejects.toThrow(
      `pid=${process.pid}`,
    );

    const other = tempFolder();
    // The fault strikes once the lock is taken. The caller gets no lock object to release, and the
    // next attempt is refused.
    faultInjector.configure({ throwAt: [FAULT_LABELS.LOCK_ACQUIRED] });
    await expect(acquireDatastoreLock(other, { importId: "import-1" })).rejects.toThrow("Fault injected");
    await expect(acquireDatastoreLock(other, { importId: "import-2" })).rejects.toThrow(`pid=${process.pid}`);
  });

  it("was never held for less than no time, and needs its folder", async () => {
    const folder = tempFolder();
    // Only `Date` is faked. Timers go on as usual for whatever waits on them.
    vi.useFakeTimers({ toFake: ["Date"] });
    const lock = await acquireDatastoreLock(folder, { importId: "import-1" });
    // The clock goes back a minute while the lock is held. The plain difference would be -60,000
    // ms, which the trace's schema does not admit, so 0 is expected.
    vi.setSystemTime(Date.now() - 60_000);
    await lock.release();
    expect((await readDatastoreEvents(folder)).at(-1)).toMatchObject({ heldForMs: 0 });

    const missing = join(folder, "missing");
    const acquire = () => acquireDatastoreLock(missing, { importId: "import-1" });
    await expect(acquire()).rejects.toMatchObject({ code: "ENOENT" });
    // The second attempt must fail in the same way. A busy error here would mean that the first
    // one had left the folder marked as taken.
    await expect(acquire()).rejects.toMatchObject({ code: "ENOENT" });
  });
});
