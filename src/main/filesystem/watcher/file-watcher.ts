/*
 * Follows folders with one chokidar watcher per virtual path and turns the raw events into bus
 * events about items. watch() finds the physical folder, starts the watcher and waits until it is
 * ready or a timeout has passed. Raw events run through #handle, which drops those of paused
 * paths, names the item relative to its deepest watched root and passes it to ExternalChanges, for
 * adds and changes only after a debounce in PendingReports. The map of roots decides which reports
 * still count, so unwatch() and close() take roots out of it before they drop waiting reports and
 * stop the watchers.
 */
import type { Stats } from "node:fs";
import { relative, sep } from "node:path";
import type { FSWatcher, watch } from "chokidar";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { SSEventType } from "../../core/event-bus/ss-event-type.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { globToRegex } from "../../libs/glob-to-regex.ts";
import { messageOf } from "../../libs/message-of.ts";
import { isInside } from "../guards/is-inside.ts";
import { FileSystemUtils } from "../paths/file-system-utils.ts";
import type { VFS } from "../registry/vfs.ts";
import type { VaultService } from "../vaults/vault-service.ts";
import { type ExternalChange, ExternalChanges } from "./external-changes.ts";
import { FILE_WATCHER_DEFAULTS, type FileWatcherConfig } from "./file-watcher-config.ts";
import { locateWatchedFolder } from "./locate-watched-folder.ts";
import { PendingReports } from "./pending-reports.ts";

interface WatchedRoot {
  /** The watched path without a slash at its end: items are named relative to it. */
  readonly uriRoot: string;
  readonly physicalPath: string;
  readonly watcher: FSWatcher;
  /**
   * Resolves on chokidar's ready event, on the timeout or through `stopWaiting`, and never
   * rejects, so a waiter can't tell which of them it was.
   */
  readonly ready: Promise<void>;
  /** Lets nobody wait any longer for the watcher to be ready. */
  readonly stopWaiting: () => void;
}

type Kind = "add" | "change" | "addDir" | "unlink" | "unlinkDir";

const ANNOUNCEMENTS: Record<Kind, Omit<ExternalChange, "item">> = {
  add: { type: SSEventType.FILESYSTEM_EXTERNAL_ADD, changeType: "add" },
  change: { type: SSEventType.FILESYSTEM_EXTERNAL_CHANGE, changeType: "modify" },
  addDir: { type: SSEventType.FILESYSTEM_EXTERNAL_ADD_DIR, changeType: "add" },
  unlink: { type: SSEventType.FILESYSTEM_EXTERNAL_UNLINK, changeType: "delete" },
  unlinkDir: { type: SSEventType.FILESYSTEM_EXTERNAL_UNLINK_DIR, changeType: "delete" },
};

/**
 * Kinds listed here are dropped when they come without stats. The two unlink kinds are absent
 * because a deleted item has none to give.
 */
const MISSING_STATS: Partial<Record<Kind, string>> = {
  add: "File add event received without stats",
  change: "File change event received without stats",
  addDir: "Directory add event received without stats",
};

const CLEANUP_INTERVAL_MS = 60_000;

/** Tells the bus what other programs change below watched virtual paths. */
export class FileWatcher {
  static readonly READY_TIMEOUT_MS = 10_000;

  readonly #vfs: Pick<VFS, "getProvider">;
  readonly #vaults: Pick<VaultService, "getVault" | "getVaultIds">;
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #config: FileWatcherConfig;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.api.filesystem.file-watcher");
  readonly #changes: ExternalChanges;
  readonly #pendingReports: PendingReports;
  /**
   * Keyed by the virtual path exactly as it was passed to watch(), so the other methods must be
   * called with the same spelling.
   */
  readonly #watchers = new Map<string, WatchedRoot>();
  /**
   * A subset of the keys of #watchers: pause() demands a watcher, and unwatch() and close() remove
   * the path from both.
   */
  readonly #pausedWatchers = new Set<string>();
  readonly #cleanupInterval: NodeJS.Timeout;

  constructor(
    vfs: Pick<VFS, "getProvider">,
    vaults: Pick<VaultService, "getVault" | "getVaultIds">,
    eventBus: Pick<CentralEventBus, "publish">,
    config: FileWatcherConfig = {},
  ) {
    this.#vfs = vfs;
    this.#vaults = vaults;
    this.#eventBus = eventBus;
    this.#config = config;
    // The defaults are applied with ??, so a configured 0 is kept.
    const defaults = FILE_WATCHER_DEFAULTS;
    this.#changes = new ExternalChanges(eventBus, this.#logger, config.batchWindow ?? defaults.batchWindow);
    this.#pendingReports = new PendingReports(config.debounceDelay ?? defaults.debounceDelay);
    this.#cleanupInterval = setInterval(() => this.#cleanUp(), CLEANUP_INTERVAL_MS);
    // The timer alone must not keep the process running.
    this.#cleanupInterval.unref();
  }

  /** Resolves when changes are being followed. A folder that takes very long is used before it is ready. */
  async watch(virtualPath: string): Promise<void> {
    const physicalPath = await locateWatchedFolder(virtualPath, this.#vfs, this.#vaults);
    const { watch: watchFolder } = await import("chokidar");
    // Looked up only after both awaits. From here to the set() below nothing is awaited, so two
    // calls at the same time can't both start a watcher; the second shares the first one's `ready`
    // and announces nothing.
    const running = this.#watchers.get(virtualPath);
    if (running) return running.ready;

    const root = this.#start(virtualPath, physicalPath, watchFolder);
    this.#watchers.set(virtualPath, root);
    await root.ready;
    // unwatch() and close() also resolve `ready`, and a new watcher may have taken the path since.
    // Comparing the object itself, not just the key, keeps a start from being announced for a root
    // that is gone.
    if (this.#watchers.get(virtualPath) !== root) return;
    const { ignored } = this.#config;
    this.#announce(SSEventType.FILESYSTEM_WATCHER_STARTED, { virtualPath, physicalPath, ignored });
  }

  async unwatch(virtualPath: string): Promise<void> {
    const root = this.#watchers.get(virtualPath);
    if (!root) return;
    // Must come before #dropStaleReports, which keeps the reports of the roots still in the map.
    // Events that arrive during the closing are no longer assigned to this root either.
    this.#watchers.delete(virtualPath);
    this.#pausedWatchers.delete(virtualPath);
    this.#dropStaleReports();
    await this.#stop(root);
    this.#announce(SSEventType.FILESYSTEM_WATCHER_STOPPED, { virtualPath });
  }

  /** What happens until `resume` is never reported. */
  pause(virtualPath: string): void {
    this.#requireWatcher(virtualPath, "pause");
    // #handle checks this set when an event comes in, so a report that was already waiting out its
    // debounce delay is still published.
    this.#pausedWatchers.add(virtualPath);
    this.#announce(SSEventType.FILESYSTEM_WATCHER_PAUSED, { virtualPath });
    this.#logger.debug("Watcher paused", { virtualPath });
  }

  resume(virtualPath: string): void {
    this.#requireWatcher(virtualPath, "resume");
    this.#pausedWatchers.delete(virtualPath);
    this.#announce(SSEventType.FILESYSTEM_WATCHER_RESUMED, { virtualPath });
    this.#logger.debug("Watcher resumed", { virtualPath });
  }

  async close(): Promise<void> {
    clearInterval(this.#cleanupInterval);
    // Copied first, since clear() would leave nothing to stop.
    const roots = [...this.#watchers.values()];
    this.#watchers.clear();
    this.#pausedWatchers.clear();
    // With no root left this drops whatever is still being debounced. Only what has already
    // reached #changes is flushed.
    this.#dropStaleReports();
    this.#changes.flush();
    for (const root of roots) await this.#stop(root);
    this.#announce(SSEventType.FILESYSTEM_WATCHER_CLOSED, {});
  }

  isWatching(virtualPath: string): boolean {
    return this.#watchers.has(virtualPath);
  }

  #start(virtualPath: string, physicalPath: string, watchFolder: typeof watch): WatchedRoot {
    const { ignored, includeInitialScan, awaitWriteFinish } = this.#config;
    // `alwaysStat` asks chokidar for the stats that #handle requires of adds and changes. Items
    // that exist at the start are reported as added only if `includeInitialScan` is set.
    const watcher = watchFolder(physicalPath, {
      persistent: true,
      ignored: matchBelow(physicalPath, ignored ?? FILE_WATCHER_DEFAULTS.ignored),
      ignoreInitial: !includeInitialScan,
      awaitWriteFinish: awaitWriteFinish ?? FILE_WATCHER_DEFAULTS.awaitWriteFinish,
      alwaysStat: true,
    });
    watcher.on("all", (kind, path, stats) => this.#handle(kind as Kind, path, stats, virtualPath));
    watcher.on("error", (error) => this.#announceError(virtualPath, error));

    const { promise: ready, resolve } = Promise.withResolvers<void>();
    const timeoutMs = FileWatcher.READY_TIMEOUT_MS;
    // A timeout only ends the waiting: the watcher keeps running, and a later ready event resolves
    // the promise a second time, which has no effect.
    const timer = setTimeout(() => {
      this.#logger.warn("Watcher ready timed out; proceeding in degraded state", { virtualPath, timeoutMs });
      resolve();
    }, timeoutMs);
    const stopWaiting = () => {
      clearTimeout(timer);
      resolve();
    };
    watcher.once("ready", stopWaiting);
    return { uriRoot: virtualPath.replace(/\/$/, ""), physicalPath, watcher, ready, stopWaiting };
  }

  async #stop({ watcher, physicalPath, stopWaiting }: WatchedRoot): Promise<void> {
    // Lets a watch() call that still waits go on, and clears the timer, which would otherwise warn
    // of a timeout for a stopped watcher.
    stopWaiting();
    // A failure is logged and not thrown, so that close() gets to the remaining roots and
    // unwatch() still announces the stop.
    await watcher.close().catch((error) => {
      this.#logger.warn("A watcher was not closed cleanly", { physicalPath, error });
    });
  }

  #handle(kind: Kind, path: string, stats: Stats | undefined, virtualPath: string): void {
    if (this.#pausedWatchers.has(virtualPath)) {
      this.#logger.debug("Event skipped (watcher paused)", { virtualPath, type: kind, path });
      return;
    }
    const missingStats = MISSING_STATS[kind];
    if (missingStats && !stats) {
      this.#logger.warn(missingStats, { path, virtualPath });
      return;
    }
    // With nested roots both watchers see the same change. Naming the item by the deepest root
    // gives it the same path each time, so the second add or change replaces the first in
    // #pendingReports.
    const root = this.#deepestRootOf(path);
    if (!root) {
      this.#logger.warn("A change lies in no watched folder", { type: kind, path, virtualPath });
      return;
    }
    // Root "/data/v" and path "/data/v/notes/a.md" give ["notes", "a.md"]. The root itself gives
    // "", which the filter turns into an empty list.
    const segments = relative(root.physicalPath, path).split(sep).filter(Boolean);
    const item = stats
      ? FileSystemUtils.fromStats(path, stats, root.uriRoot, segments)
      : FileSystemUtils.createMinimalItem(root.uriRoot, segments);
    const publish = () => this.#changes.publish({ ...ANNOUNCEMENTS[kind], item });

    // The last report of an item wins: an add followed by a change within the delay is published
    // only as the change, with the later stats.
    if (kind === "add" || kind === "change") {
      this.#pendingReports.schedule(item, publish);
      return;
    }
    // A deletion is published at once. Without the cancelling, an add or change still waiting
    // would be announced after it, for an item that is gone.
    if (kind === "unlink") this.#pendingReports.cancel(item.path);
    if (kind === "unlinkDir") this.#pendingReports.cancelBelow(item.path);
    publish();
  }

  /**
   * Folders that contain the same path lie within one another, so the longest physical path is the
   * innermost: for "/data/notes/a.md", "/data/notes" is chosen over "/data".
   */
  #deepestRootOf(path: string): WatchedRoot | undefined {
    const [deepest] = [...this.#watchers.values()]
      .filter(({ physicalPath }) => isInside(physicalPath, path))
      .sort((one, other) => other.physicalPath.length - one.physicalPath.length);
    return deepest;
  }

  #dropStaleReports(): number {
    return this.#pendingReports.keepOnly([...this.#watchers.values()].map(({ uriRoot }) => uriRoot));
  }

  #cleanUp(): void {
    const count = this.#dropStaleReports();
    if (count > 0) this.#logger.debug("Cleaned up stale debounce timers", { count });
  }

  /**
   * Pausing an unknown path would otherwise leave an entry behind that silences a watcher started
   * for it later.
   */
  #requireWatcher(virtualPath: string, action: "pause" | "resume"): void {
    if (this.#watchers.has(virtualPath)) return;
    throw new Error(
      `Cannot ${action}: no watcher for path '${virtualPath}'. ` +
        "Call watch() first or check path with isWatching().",
    );
  }

  #announce(type: string, data: unknown, severity = "info"): void {
    this.#eventBus.publish(createBusEvent({ type, category: "FILESYSTEM", severity, data }));
  }

  #announceError(virtualPath: string, error: unknown): void {
    const stack = error instanceof Error ? error.stack : undefined;
    // Node's system errors may carry a path. For others the key is left out of the data entirely.
    const { path } = error as NodeJS.ErrnoException;
    const data = { virtualPath, error: messageOf(error), stack, ...(path !== undefined && { path }) };
    this.#announce(SSEventType.FILESYSTEM_WATCHER_ERROR, data, "error");
  }
}

/** Folders are matched as such too, so that an ignored one is not even looked into. */
function matchBelow(folder: string, patterns: readonly string[]): (path: string) => boolean {
  // Compiled once here, because chokidar calls the returned function for many paths.
  const expressions = patterns.map(globToRegex);
  return (path) => {
    // Patterns are written with forward slashes, so Windows separators are converted before
    // matching.
    const below = relative(folder, path).replaceAll(sep, "/");
    return expressions.some((expression) => expression.test(below) || expression.test(`${below}/`));
  };
}
