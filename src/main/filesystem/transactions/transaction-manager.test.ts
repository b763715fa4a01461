/*
 * Runs `TransactionManager` against real files in temporary folders, with an app adapter on `root`
 * and backups kept in a folder of their own. Most tests record old contents, roll back and then
 * compare the files on disk. The others cover the states of a transaction, how long it is
 * remembered and who may read its backups.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { AppStorageAdapter } from "../adapters/app-storage-adapter.ts";
import { VFS } from "../registry/vfs.ts";
import { TransactionManager } from "./transaction-manager.ts";

OTelLoggerFactory.setLogLevel("error");

let root: string;
let backups: string;
let manager: TransactionManager;

beforeEach(() => {
  root = tempFolder();
  // This folder does not exist yet, so the manager has to create it.
  backups = join(tempFolder(), "app-transactions");
  const vfs = new VFS();
  vfs.registerProvider("app", new AppStorageAdapter(root));
  manager = new TransactionManager(vfs, backups);
});

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

const file = (name: string) => join(root, name);
/**
 * Gives `undefined` for a missing file, which keeps it apart from an empty one.
 */
const contentOf = (name: string) => (existsSync(file(name)) ? readFileSync(file(name), "utf8") : undefined);

describe("TransactionManager", () => {
  it("gives every file back what it held before the first change", async () => {
    // As a single backup name this would take 4 + 100 + 1 + 200 = 305 bytes, since each "ä" takes
    // two. That is over the 255 a name may have, so it must be shortened.
    const longName = `${"long ".repeat(20)}/${"ä".repeat(100)}`;
    // "a/b" and "a:b" both become "app-a-b" as backup names, and neither may overwrite the other.
    // The empty content must come back as an empty file, not as a missing one.
    const before = { "a/b": "one", "a:b": "two", empty: "", [longName]: "three" };
    const transaction = await manager.begin();
    mkdirSync(file("a"));
    for (const [name, content] of Object.entries(before)) {
      await manager.recordWrite(transaction, `app://${name}`, "changed", content);
      // This second record of the same file brings a later content, which must not replace the
      // first one on rollback.
      await manager.recordDelete(transaction, `app://${name}`, "changed");
    }
    await manager.recordWrite(transaction, "app://new", "new");
    // The write was announced but never happened, so the rollback finds no file to remove and must
    // not fail over it.
    await manager.recordWrite(transaction, "app://never-written", "new");
    writeFileSync(file("new"), "new");

    await manager.rollback(transaction);

    for (const [name, content] of Object.entries(before)) expect(contentOf(name)).toBe(content);
    expect(contentOf("new")).toBeUndefined();
    expect(readdirSync(backups)).toEqual([]);
  });

  it("keeps the order of changes that nobody waited for", async () => {
    const transaction = await manager.begin();
    // The first content has 6 million bytes and takes the longest to store. If the records did not
    // wait for each other, a shorter one could overtake it.
    const versions = ["first ".repeat(1_000_000), "second", "third"];
    for (const oldContent of versions)
      transaction.addOperation({ type: "write", path: "app://a", oldContent });
    transaction.addOperation({ type: "delete", path: "app://b" });
    await manager.rollback(transaction);
    expect(contentOf("a")).toBe(versions[0]);
    // Four operations were added, but the delete came without an old content and is not among
    // those kept.
    expect(manager.getTransaction(transaction.id)?.operations).toHaveLength(3);
  });

  it("completes a rollback that failed at first", async () => {
    const report = vi.spyOn(console, "error").mockReturnValue();
    const transaction = await manager.begin();
    await manager.recordWrite(transaction, "app://folder/a", "new", "old");
    await manager.recordWrite(transaction, "app://new", "new");
    writeFileSync(file("new"), "new");
    // A file now stands where the folder of "folder/a" belongs, so its old content cannot be
    // written back.
    writeFileSync(file("folder"), "in the way");
    // The pattern stops at the "E" that begins a system error code, leaving the exact code open.
    await expect(manager.rollback(transaction)).rejects.toThrow(/^Transaction rollback failed: Error: E/);
    expect(report).toHaveBeenCalledOnce();
    // The failed transaction stays in its rolling back state, which is what allows the second
    // attempt below.
    expect(manager.getStats()).toMatchObject({ rollingBack: 1, total: 1 });

    rmSync(file("folder"));
    await manager.rollback(transaction);
    expect(contentOf("folder/a")).toBe("old");
  });

  it("says why an ended transaction takes no further step, and forgets it a second later", async () => {
    // Just the timeouts are faked. The file operations in this test rely on the other timing
    // functions and go on as usual.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const committed = await manager.begin();
    const undone = await manager.begin();
    const { id } = committed;
    await manager.recordWrite(committed, "app://a", "new", "old");
    await manager.commit(committed);
    await manager.rollback(undone);

    await expect(manager.recordDelete(committed, "app://a", "")).rejects.toThrow(
      `Transaction ${id} is committed, cannot record operations`,
    );
    await expect(manager.rollback(committed)).rejects.toThrow(
      `Transaction ${id} already committed, cannot rollback`,
    );
    await expect(manager.commit(undone)).rejects.toThrow(
      `Transaction ${undone.id} is rolled_back, cannot commit`,
    );
    // Rolling back twice is accepted without an error as long as the transaction is remembered.
    await manager.rollback(undone);
    expect(manager.getStats()).toMatchObject({ committed: 1, rolledBack: 1, total: 2 });
    expect(readdirSync(backups)).toEqual([]);

    vi.advanceTimersByTime(1000);
    await expect(manager.rollback(undone)).rejects.toThrow(`Transaction not found: ${undone.id}`);
    expect(manager.getStats().total).toBe(0);
  });

  // `process.getuid` does not exist on Windows, where this test is skipped.
  it.runIf(process.getuid)("keeps backups where no other user can read or exchange them", async () => {
    mkdirSync(backups);
    // Set separately because the mode given to `mkdir` is reduced by the process's umask.
    chmodSync(backups, 0o777);
    const own = process.getuid!();
    // Pretending to be another user makes the existing folder look like someone else's. The real
    // ID has to be read first, as the mock would answer afterwards.
    vi.spyOn(process, "getuid").mockReturnValue(own + 1);
    const transaction = await manager.begin();
    await manager.recordDelete(transaction, "app://letter.md", "Dear diary");
    // The backups move to a neighbouring folder that has the user ID in its name.
    const folder = join(`${backups}-${own + 1}`, transaction.id);
    // The mask removes the file type, which `mode` holds in its higher bits.
    expect(statSync(folder).mode & 0o777).toBe(0o700);
    expect(readFileSync(join(folder, "app-letter.md"), "utf8")).toBe("Dear diary");
  });
});
