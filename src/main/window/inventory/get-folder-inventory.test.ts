/*
 * Tests the listing of a folder tree on real temporary folders, both as an array and as a reader
 * over a temporary database. The cases cover order, skipped folders, links that lead in circles,
 * and the worker thread. A test that takes a reader also deletes its database file. The last part
 * tests the database writer by itself, through what it prints to the console.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { beforeEach, describe, expect, it, type MockInstance, vi } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { TempDbWriterFolderItem } from "../../filesystem/inventory/temp-db-writer-folder-item.ts";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { initializeTempFacade } from "../testing/initialize-temp-facade.ts";
import { getFolderInventory } from "./get-folder-inventory.ts";

OTelLoggerFactory.setLogLevel("error");
await initializeTempFacade();

/**
 * Each file holds its own relative path as its content, so its size is known from its name:
 * "a/b/file.txt" has 12 characters and thus 12 bytes.
 */
function makeTree(...files: string[]): string {
  const root = tempFolder();
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), file);
  }
  return root;
}

function pathsIn(root: string, items: Iterable<FileFolderItem>): string[] {
  return [...items].map(({ path }) => relative(root, path));
}

let log: MockInstance<typeof console.log>;
// Keeps the output quiet and records it, which the test of the writer's progress relies on.
beforeEach(() => {
  log = vi.spyOn(console, "log").mockReturnValue();
});

describe("getFolderInventory", () => {
  it.each([
    { thread: "this thread", useWorkerThread: false },
    { thread: "a thread of its own", useWorkerThread: true },
  ])("lists a tree in $thread, the deepest first, without what tools keep", async ({ useWorkerThread }) => {
    const root = makeTree("a/b/file.txt", ".git/config", "node_modules/left/index.js");
    // Deeper entries come before shallower ones, and the three at the top follow by name. The
    // folders .git and node_modules are listed themselves, but nothing inside them is.
    const expected = ["a/b/file.txt", "a/b", ".git", "a", "node_modules"];

    const items = await getFolderInventory(root, "utf-8", useWorkerThread);
    expect(pathsIn(root, items)).toEqual(expected);
    expect(items[0]).toMatchObject({ fileSize: 12, isFile: true, modifiedTime: expect.any(Date) });

    // The last argument asks for a reader instead of an array. Both forms must give the same
    // entries in the same order.
    const reader = await getFolderInventory(root, "utf-8", useWorkerThread, true);
    expect(reader.getCount()).toBe(expected.length);
    expect(pathsIn(root, reader.getIterator())).toEqual(expected);
    await reader.tempDbWriter.dbFileDelete();
  });

  it("ends where links lead back, and follows those that lead elsewhere once", async () => {
    const elsewhere = makeTree("photo.jpg");
    const root = makeTree("a/file.txt");
    // The first two links lead to folders that contain them, the root of the tree and that of the
    // disk. Following either would never end, so they are listed but not entered.
    symlinkSync(root, join(root, "a/up"));
    symlinkSync("/", join(root, "a/top"));
    // Points to a folder that the tree already contains, so its file must not appear a second time
    // under this name.
    symlinkSync(join(root, "a"), join(root, "again"));
    symlinkSync(elsewhere, join(root, "linked"));
    // Has the same target as the link before it. The contents are expected under "linked" alone,
    // and this one is just an entry.
    symlinkSync(elsewhere, join(root, "linked-too"));
    // Closes a circle through the outer folder: from the root to "linked" and back to the root.
    symlinkSync(root, join(elsewhere, "back"));
    const paths = pathsIn(root, await getFolderInventory(root));
    // Both sides are sorted, since this test is about which entries appear and not about their
    // order.
    expect(paths.sort()).toEqual(
      [
        "a",
        "a/file.txt",
        "a/top",
        "a/up",
        "again",
        "linked",
        "linked-too",
        "linked/back",
        "linked/photo.jpg",
      ].sort(),
    );
  });

  it("gives the files of a flat folder as they are, or as a reader", async () => {
    const root = makeTree("file.txt");
    // Entries in an array carry no id, whereas rows read from the database do, counted from 1. A
    // folder that does not exist gives an empty list, not an error.
    expect((await getFolderInventory(root))[0]).not.toHaveProperty("id");
    expect(await getFolderInventory(join(root, "gone"))).toEqual([]);
    const reader = await getFolderInventory(root, "utf-8", false, true);
    expect(reader.getArray()).toEqual([expect.objectContaining({ id: 1, name: "file.txt" })]);
    await reader.tempDbWriter.dbFileDelete();
  });
});

describe("a temporary database", () => {
  it("tells its progress now and then, and can be deleted twice", async () => {
    const writer = new TempDbWriterFolderItem("progress");
    // The counter goes to 9,999, then 10,001, then 20,000. Only the second value passes a
    // threshold, and the next one is set 10,000 above it, at 20,001, so the third stays silent.
    for (const amount of [9_999, 2, 9_999]) {
      writer.incrementWriteCounter(amount);
      writer.dbWriteLogger();
    }
    expect(log.mock.calls).toEqual([["dbWriteLogger > writeCounter: 10001"]]);
    expect(writer.nextLogCt).toBe(20_001);
    await writer.dbFileDelete();
    // The file is gone by now. The second call must print a notice rather than throw.
    await writer.dbFileDelete();
    expect(log).toHaveBeenLastCalledWith(
      "TempDbWriterBase > dbFileDelete() > No database file to delete at:",
      writer.dbPath,
    );
  });
});
