/*
 * Tests the file watcher in two ways. The first group runs chokidar on a real folder and waits in
 * real time; the second replaces its `watch` and the clock, so that each event comes at a chosen
 * moment. Both get their watcher from `setUp`, which collects the published events in a list.
 * Reading them with `told` empties that list, so each expectation covers only what is new.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, renameSync, rmSync, type Stats, writeFileSync } from "node:fs";
import { join } from "node:path";
import { watch } from "chokidar";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { AppStorageAdapter } from "../adapters/app-storage-adapter.ts";
import { SystemStorageAdapter } from "../adapters/system-storage-adapter.ts";
import { VaultStorageAdapter } from "../adapters/vault-storage-adapter.ts";
import { VFS } from "../registry/vfs.ts";
import { FileWatcher } from "./file-watcher.ts";
import type { FileWatcherConfig } from "./file-watcher-config.ts";

// A spy keeps chokidar's real behaviour until a test replaces it, which the first group relies on.
vi.mock("chokidar", { spy: true });
OTelLoggerFactory.setLogLevel("error");

/**
 * Must be called inside a running test, since it registers the closing of the watcher with that
 * test.
 */
function setUp(config?: FileWatcherConfig) {
  const folder = tempFolder();
  const vault = join(folder, "vault");
  mkdirSync(vault);
  const vfs = new VFS();
  vfs.registerProvider(
    "vault",
    new VaultStorageAdapter({
      // The vault id is ignored: whatever vault a path names, it leads to the one folder.
      resolveMany: (_, paths) => paths.map((path) => join(vault, path)),
      requireFolder: async () => {},
    }),
  );
  vfs.registerProvider("app", new AppStorageAdapter(folder));
  vfs.registerProvider("system", new SystemStorageAdapter());
  const vaults = {
    // Only "vault-1" can be found, while the list below names two, as the message for an unknown
    // vault shows.
    getVault: async (id: string) => (id === "vault-1" ? { id, name: "One", path: vault } : null),
    getVaultIds: async () => ["vault-1", "vault-2"],
  };
  const events: BusEvent[] = [];
  const watcher = new FileWatcher(vfs, vaults, { publish: (event) => events.push(event) }, config);
  onTestFinished(() => watcher.close());
  /** What was told of files since the last look. */
  const told = () =>
    events.splice(0).flatMap(({ type, data }) => {
      // Events about a single entry become "add" and its path. Others, such as "started" or a
      // batch, have no `item` and are told by their type.
      const { item } = data as { item?: { path: string } };
      return item ? [`${type.replace("filesystem:external:", "")} ${item.path}`] : [type];
    });
  return { folder, vault, watcher, events, told };
}

describe("FileWatcher", () => {
  it("tells what happens in a real folder, once files are whole", async () => {
    const { vault, watcher, events, told } = setUp({
      awaitWriteFinish: { stabilityThreshold: 400, pollInterval: 20 },
      debounceDelay: 20,
    });
    mkdirSync(join(vault, "Inbox"));
    // It is there before the watch starts, so by default it must not be reported.
    writeFileSync(join(vault, "Inbox", "old"), "");
    await watcher.watch("vault://vault-1/Inbox");
    expect(told()).toEqual(["filesystem:watcher:started"]);

    const path = "vault://vault-1/Inbox";
    writeFileSync(join(vault, "Inbox", "a.md"), "half");
    // The second write comes 30 ms after the first, well within the 400 ms for which the size must
    // stay the same. So one report is expected, with the 9 bytes of "the whole".
    setTimeout(() => writeFileSync(join(vault, "Inbox", "a.md"), "the whole"), 30);
    // This folder and the ".tmp" file match the default ignore patterns, which the configuration
    // above leaves in place.
    mkdirSync(join(vault, "Inbox", ".git", "objects"), { recursive: true });
    writeFileSync(join(vault, "Inbox", "b.tmp"), "");
    await vi.waitFor(() => expect(events).not.toEqual([]), 3000);
    expect(events[0]).toMatchObject({
      type: "filesystem:external:add",
      category: "FILESYSTEM",
      data: {
        source: "external",
        changeType: "add",
        item: { type: "file", name: "a.md", pathSegments: ["a.md"], size: 9, uriRoot: path },
      },
    });
    expect(told()).toEqual([`add ${path}/a.md`]);

    mkdirSync(join(vault, "Inbox", "photos"));
    await vi.waitFor(() => expect(told()).toEqual([`addDir ${path}/photos`]), 3000);
    // Moved out of the watched folder, the file counts as removed.
    renameSync(join(vault, "Inbox", "a.md"), join(vault, "a.md"));
    rmSync(join(vault, "Inbox", "photos"), { recursive: true });
    // Waits on the list itself: `told` would empty it at each try, and two events arriving apart
    // would never be seen together.
    await vi.waitFor(() => expect(events).toHaveLength(2), 3000);
    // Sorted, because either removal may be noticed first.
    expect(told().sort()).toEqual([`unlink ${path}/a.md`, `unlinkDir ${path}/photos`]);
  });

  it.each([
    ["http://example.org/a", "Unsupported scheme for watching: http. Supported schemes: vault://"],
    ["vault:///Inbox", "Unsupported scheme for watching: vault."],
    ["vault://vault-9/", "Vault 'vault-9' not found. Available vaults: vault-1, vault-2. Ensure"],
    ["vault://vault-1/../../other", "Path escapes vault"],
    ["system://", "Watching system root (/) is not allowed"],
    ["system:///var/..", "Watching system root (/) is not allowed"],
  ])("does not watch %s", async (path, message) => {
    const { watcher, told } = setUp();
    await expect(watcher.watch(path)).rejects.toThrow(message);
    expect(watcher.isWatching(path)).toBe(false);
    // Ending a watch that never began neither fails nor publishes anything.
    await watcher.unwatch(path);
    expect(told()).toEqual([]);
  });
});

describe("FileWatcher, moment by moment", () => {
  // Takes the place of chokidar's watcher: a test calls `tell`, and the listeners get the "all"
  // event with a kind, a path and stats.
  class FolderWatch extends EventEmitter {
    readonly folder: string;
    close = vi.fn(async () => {});

    constructor(folder: string) {
      super();
      this.folder = folder;
    }

    tell(kind: string, name: string, size?: number) {
      const stats = {
        size,
        isDirectory: () => false,
        isFile: () => true,
        birthtime: new Date(),
        mtime: new Date(),
      };
      // Covers "unlink" and "unlinkDir". An entry that is gone has no stats to pass on.
      const isGone = kind.startsWith("unlink");
      this.emit(
        "all",
        kind,
        join(this.folder, name),
        isGone ? undefined : ({ ...stats, atime: new Date() } as Stats),
      );
    }
  }

  // In the order in which the watches were started, so `watches[0]` belongs to the first path.
  let watches: FolderWatch[];
  beforeEach(() => {
    watches = [];
    vi.useFakeTimers();
    vi.mocked(watch).mockImplementation((folder) => {
      const folderWatch = new FolderWatch(String(folder));
      watches.push(folderWatch);
      // Emitted a tick later, because listeners can be attached only after `watch` has returned.
      process.nextTick(() => folderWatch.emit("ready"));
      return folderWatch as never;
    });
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.mocked(watch).mockReset();
  });

  async function watching(paths: string[], config?: FileWatcherConfig) {
    const parts = setUp(config);
    // One after the other, to keep the order of `watches` that of the paths.
    for (const path of paths) await parts.watcher.watch(path);
    // Discards the reports of the starts.
    parts.told();
    return parts;
  }

  it("reports the last of several changes to a file", async () => {
    const { events, told } = await watching(["app://logs"]);
    expect(watches[0]?.folder).toMatch(/logs$/);
    watches[0]?.tell("add", "a", 1);
    // One millisecond short of the default delay of 2000. The change at 1999 starts the wait anew,
    // so nothing is told at 3998 and the report comes at 3999.
    vi.advanceTimersByTime(1999);
    watches[0]?.tell("change", "a", 2);
    vi.advanceTimersByTime(1999);
    expect(events).toEqual([]);
    vi.advanceTimersByTime(1);
    expect(events[0]?.data).toMatchObject({ changeType: "modify", item: { size: 2 } });
    expect(told()).toEqual(["change app://logs/a"]);
  });

  it("never reports a file after its removal", async () => {
    const { told } = await watching(["app://a"]);
    // All three wait for their delay. The removals below must cancel the first two, but not
    // "folder-2", whose name merely begins like "folder".
    for (const name of ["file", join("folder", "file"), "folder-2"]) watches[0]?.tell("add", name, 1);
    watches[0]?.tell("unlink", "file");
    watches[0]?.tell("unlinkDir", "folder");
    // Removals are told without a delay, before the clock moves.
    expect(told()).toEqual(["unlink app://a/file", "unlinkDir app://a/folder"]);
    vi.runOnlyPendingTimers();
    expect(told()).toEqual(["add app://a/folder-2"]);
  });

  it("ends one watch without touching a neighbour's reports", async () => {
    const { watcher, told } = await watching(["app://Inbox", "app://Inbox2", "app://Inbox/deep"]);
    watches[0]?.tell("add", "a", 1);
    watches[1]?.tell("add", "b", 1);
    // Comes from the first watch, but lies in a folder that the third one watches as well, so its
    // report survives the end of the first.
    watches[0]?.tell("add", join("deep", "c"), 1);
    await watcher.unwatch("app://Inbox");
    expect(watches[0]?.close).toHaveBeenCalledOnce();
    vi.runOnlyPendingTimers();
    expect(told()).toEqual(["filesystem:watcher:stopped", "add app://Inbox2/b", "add app://Inbox/deep/c"]);
  });

  it("drops what happens during a pause, except errors", async () => {
    const { watcher, told } = await watching(["app://a"]);
    expect(() => watcher.pause("app://b")).toThrow(
      "Cannot pause: no watcher for path 'app://b'. Call watch()",
    );
    // Already waiting when the pause begins, so it is still reported once the clock runs after the
    // resumption.
    watches[0]?.tell("add", "before", 1);
    watcher.pause("app://a");
    // This and the removal below are lost for good: resuming doesn't bring them back.
    watches[0]?.tell("add", "during", 1);
    watches[0]?.tell("unlink", "gone");
    watches[0]?.emit("error", new Error("limit reached"));
    watcher.resume("app://a");
    vi.runOnlyPendingTimers();
    expect(told()).toEqual([
      "filesystem:watcher:paused",
      "filesystem:watcher:error",
      "filesystem:watcher:resumed",
      "add app://a/before",
    ]);
  });

  it("gathers changes into batches and leaves none behind when it closes", async () => {
    const { watcher, events } = await watching(["app://a"], { batchWindow: 500, debounceDelay: 100 });
    for (const name of ["1", "2", "3"]) {
      watches[0]?.tell("add", name, 1);
      // The files are told at 0, 150 and 300 and leave their delay at 100, 250 and 400. The window
      // opened at 100 ends at 600, so nothing is out yet at 450.
      vi.advanceTimersByTime(150);
    }
    expect(events).toEqual([]);
    vi.advanceTimersByTime(500);
    // `pop` also takes the batch off the list, so the last expectation sees only what closing
    // adds.
    expect(events.pop()?.data).toMatchObject({
      count: 3,
      events: ["1", "2", "3"].map((name) => ({ changeType: "add", item: { name } })),
    });

    // The removal goes straight into a new batch, while the file below still waits for its delay.
    // Closing must send the batch before "closed", and no timer may publish anything afterwards.
    watches[0]?.tell("unlink", "1");
    watches[0]?.tell("add", "4", 1);
    await watcher.close();
    vi.runOnlyPendingTimers();
    expect(events.map(({ type }) => type)).toEqual([
      "filesystem:external:batch",
      "filesystem:watcher:closed",
    ]);
  });

  it("goes on with a folder that takes too long to become ready", async () => {
    // This watch never emits "ready".
    vi.mocked(watch).mockImplementation((folder) => new FolderWatch(String(folder)) as never);
    const { watcher, told } = setUp();
    const start = watcher.watch("app://a");
    // The clock moves on only after the watch has been requested; until then there is no readiness
    // to wait for.
    await vi.waitFor(() => expect(watch).toHaveBeenCalled());
    await vi.advanceTimersByTimeAsync(FileWatcher.READY_TIMEOUT_MS);
    await start;
    // Running out of time counts as a start, not as an error.
    expect(told()).toEqual(["filesystem:watcher:started"]);
  });
});
