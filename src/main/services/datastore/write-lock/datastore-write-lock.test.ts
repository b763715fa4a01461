/*
 * Checks the order in which writers get the lock, what a writer that fails or gives up leaves to
 * the next, and when a partial import needs the lock at all. Short waits and a log of events show
 * who ran when.
 */
import { expect, it } from "vitest";
import { wait } from "../../../libs/wait.ts";
import { DatastoreWriteLock, DatastoreWriteLockTimeoutError } from "./datastore-write-lock.ts";
import { datastoreWriteLockKey } from "./get-datastore-write-lock.ts";
import { runUnderRegionReconcileWriteLock } from "./run-under-region-reconcile-write-lock.ts";

it("Writers of one datastore take turns, whatever becomes of those before them", async () => {
  const lock = new DatastoreWriteLock();
  const log: string[] = [];
  const write = (name: string, key = "a") =>
    lock.run(key, async () => {
      log.push(`${name} begins`);
      await wait(5);
      log.push(`${name} ends`);
      // Fails after its work, to show that `run` releases the lock on an error too.
      if (name === "1") throw new Error("disk full");
    });
  const writes = [write("1"), write("2"), write("other", "b")];
  // Three writers, but two keys: "1" and "2" share the key "a".
  expect(lock.pendingKeyCount).toBe(2);
  expect((await Promise.allSettled(writes)).map(({ status }) => status)).toEqual([
    "rejected",
    "fulfilled",
    "fulfilled",
  ]);
  expect(log.filter((line) => !line.startsWith("other"))).toEqual([
    "1 begins",
    "1 ends",
    "2 begins",
    "2 ends",
  ]);
  expect(log.indexOf("other begins")).toBeLessThan(log.indexOf("1 ends"));
  // A key is removed in a callback that runs after its last turn has ended, so the count is
  // polled.
  await expect.poll(() => lock.pendingKeyCount).toBe(0);
});

it("Who gives up lets nobody overtake the writer before it", async () => {
  const lock = new DatastoreWriteLock();
  // Held until `release` is called, so that the next writer runs out of time with a third one
  // behind it.
  const release = await lock.acquire("a");
  let hasEntered = false;
  const impatient = lock.run("a", () => expect.unreachable(), { timeoutMs: 5 });
  const last = lock.run("a", () => {
    hasEntered = true;
  });
  await expect(impatient).rejects.toThrow(DatastoreWriteLockTimeoutError);
  // The writer that gave up has ended its own turn, but the tail that the last one waits for also
  // includes the first holder's turn.
  expect(hasEntered).toBe(false);
  release();
  await last;
  await expect.poll(() => lock.pendingKeyCount).toBe(0);
});

it("An import of a part of a datastore waits for the editor, and never runs without the lock", async () => {
  const lock = new DatastoreWriteLock();
  const release = await lock.acquire(datastoreWriteLockKey(7));
  const log: string[] = [];
  const regionScope = { rootId: 3 };
  const reconcile = runUnderRegionReconcileWriteLock({ regionScope, datastoreId: 7, lock }, async () => {
    log.push("region");
  });
  // Without a region scope the work doesn't ask for the lock, so it finishes although the key is
  // held.
  await runUnderRegionReconcileWriteLock({ datastoreId: 7, lock }, async () => void log.push("whole"));
  expect(log).toEqual(["whole"]);
  release();
  await reconcile;
  expect(log).toEqual(["whole", "region"]);

  // A region scope without a datastore's row gives no key to lock, so the work must not start.
  const unlocked = runUnderRegionReconcileWriteLock({ regionScope, lock }, () => expect.unreachable());
  await expect(unlocked).rejects.toThrow("refusing to run unlocked (regionScope.rootId=3)");
});
