/*
 * Keeps running totals and a list of recent operations for each context ID, in memory. The
 * `record` methods go through `#record`, which creates a context on first use, while
 * `beginOperation` and `endOperation` move a separate counter of running operations. A timer
 * regularly drops operations older than a minute and forgets idle contexts, so totals last only as
 * long as their context. `dispose` stops that timer.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";

export interface QuotaUsage {
  /** Written minus deleted, so it can fall below 0. */
  readonly totalBytes: number;
  /** Written minus deleted files. */
  readonly fileCount: number;
  /**
   * At most 1000, since no more operations are kept per context.
   */
  readonly opsLastMinute: number;
  /**
   * Operations begun and not yet ended.
   */
  readonly concurrentOps: number;
  /**
   * In milliseconds since the epoch, or 0 for a context that is not tracked.
   */
  readonly firstOperation: number;
  readonly lastOperation: number;
}

type OperationType = "write" | "delete" | "read" | "list";

interface ContextUsage {
  readonly contextId: string;
  totalBytes: number;
  fileCount: number;
  /**
   * Appended in order of recording, so the newest are at the end.
   */
  operations: { readonly timestamp: number; readonly type: OperationType }[];
  concurrentOps: number;
  readonly firstOperation: number;
  lastOperation: number;
}

const RATE_WINDOW_MS = 60_000;
const CLEANUP_INTERVAL_MS = 10_000;
const MAX_OPERATIONS = 1000;
/**
 * Cutting to half instead of dropping one entry means that the list is copied once in 501
 * operations, not at each one beyond the limit. The price is that `opsLastMinute` can fall from
 * 1000 to 500 during a burst.
 */
const KEPT_OPERATIONS = 500;

// Most contexts serve one request and never return.
const IDLE_LIMIT_MS = 60 * 60_000;
/**
 * This context is never idle, so its totals last until it is reset.
 */
const APPLICATION_CONTEXT_ID = "app";

/** Counts what each execution context does with files in this process. It limits nothing itself. */
export class QuotaTracker {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.api.filesystem.quota-tracker");
  readonly #contexts = new Map<string, ContextUsage>();
  readonly #cleanupTimer: NodeJS.Timeout;

  constructor() {
    this.#cleanupTimer = setInterval(() => this.#cleanUp(), CLEANUP_INTERVAL_MS);
    // Without this, the interval alone would keep the process from ending.
    this.#cleanupTimer.unref();
  }

  recordWrite(contextId: string, bytes: number): void {
    const { totalBytes, fileCount } = this.#record(contextId, "write", bytes, 1);
    this.#logger.debug("[STUB] Quota tracked write", { contextId, bytes, totalBytes, fileCount });
  }

  recordDelete(contextId: string, bytes: number): void {
    // Both numbers are negated, so deleting 100 bytes from a fresh context leaves -100 bytes and
    // -1 files.
    const { totalBytes, fileCount } = this.#record(contextId, "delete", -bytes, -1);
    this.#logger.debug("[STUB] Quota tracked delete", { contextId, bytes, totalBytes, fileCount });
  }

  recordRead(contextId: string): void {
    this.#record(contextId, "read");
    this.#logger.debug("[STUB] Quota tracked read", { contextId });
  }

  recordList(contextId: string): void {
    this.#record(contextId, "list");
    this.#logger.debug("[STUB] Quota tracked list", { contextId });
  }

  /**
   * Creates the context if needed, but adds nothing to the operations and leaves `lastOperation`
   * of a known one as it is. Each call needs a matching `endOperation`, because a context with a
   * running operation is never forgotten as idle.
   */
  beginOperation(contextId: string): void {
    const usage = this.#usageOf(contextId);
    usage.concurrentOps += 1;
    const { concurrentOps } = usage;
    this.#logger.debug("[STUB] Quota tracked operation begin", { contextId, concurrentOps });
  }

  endOperation(contextId: string): void {
    const usage = this.#contexts.get(contextId);
    // The context may have been reset while the operation ran. Creating it anew here would track a
    // context that has done nothing.
    if (!usage) return;
    // Stops at 0, so an end without a beginning cannot cancel out a later operation.
    usage.concurrentOps = Math.max(0, usage.concurrentOps - 1);
    const { concurrentOps } = usage;
    this.#logger.debug("[STUB] Quota tracked operation end", { contextId, concurrentOps });
  }

  /**
   * Reading does not create a context; an unknown one gives zeros. The operations are filtered
   * here as well, because up to ten seconds can pass between two cleanups.
   */
  getUsage(contextId: string): QuotaUsage {
    const usage = this.#contexts.get(contextId);
    return {
      totalBytes: usage?.totalBytes ?? 0,
      fileCount: usage?.fileCount ?? 0,
      opsLastMinute: usage ? recentOperations(usage).length : 0,
      concurrentOps: usage?.concurrentOps ?? 0,
      firstOperation: usage?.firstOperation ?? 0,
      lastOperation: usage?.lastOperation ?? 0,
    };
  }

  /**
   * Forgets the running operations along with the totals. The next record starts again from zero
   * with a new `firstOperation`.
   */
  reset(contextId: string): void {
    this.#contexts.delete(contextId);
    this.#logger.debug("[STUB] Quota reset for context", { contextId });
  }

  getTrackedContexts(): string[] {
    return [...this.#contexts.keys()];
  }

  getStats() {
    const stats = {
      trackedContexts: this.#contexts.size,
      totalBytes: 0,
      totalFiles: 0,
      totalConcurrentOps: 0,
    };
    for (const { totalBytes, fileCount, concurrentOps } of this.#contexts.values()) {
      stats.totalBytes += totalBytes;
      stats.totalFiles += fileCount;
      stats.totalConcurrentOps += concurrentOps;
    }
    return stats;
  }

  dispose(): void {
    clearInterval(this.#cleanupTimer);
    this.#logger.debug("[STUB] Quota tracker disposed");
  }

  /**
   * `bytes` and `files` are signed changes. Reads and lists leave them at 0 and so touch just the
   * time and the list of operations.
   */
  #record(contextId: string, type: OperationType, bytes = 0, files = 0): ContextUsage {
    const usage = this.#usageOf(contextId);
    const timestamp = Date.now();
    usage.totalBytes += bytes;
    usage.fileCount += files;
    usage.lastOperation = timestamp;
    usage.operations.push({ timestamp, type });
    // The negative start takes the entries from the end, which are the newest.
    if (usage.operations.length > MAX_OPERATIONS) usage.operations = usage.operations.slice(-KEPT_OPERATIONS);
    return usage;
  }

  #usageOf(contextId: string): ContextUsage {
    const known = this.#contexts.get(contextId);
    if (known) return known;
    const now = Date.now();
    const usage: ContextUsage = {
      contextId,
      totalBytes: 0,
      fileCount: 0,
      operations: [],
      concurrentOps: 0,
      firstOperation: now,
      lastOperation: now,
    };
    this.#contexts.set(contextId, usage);
    this.#logger.debug("[STUB] Quota tracker initialized for context", { contextId });
    return usage;
  }

  /**
   * Resetting inside the loop is possible because a `Map` allows entries to be deleted while it is
   * iterated.
   */
  #cleanUp(): void {
    for (const usage of this.#contexts.values()) {
      this.#dropOldOperations(usage);
      if (isIdle(usage)) this.reset(usage.contextId);
    }
  }

  /**
   * Replaces the list only if something was too old, so a quiet context causes neither a new list
   * nor a log entry.
   */
  #dropOldOperations(usage: ContextUsage): void {
    const recent = recentOperations(usage);
    const removed = usage.operations.length - recent.length;
    if (removed === 0) return;
    usage.operations = recent;
    const { contextId } = usage;
    this.#logger.debug("[STUB] Quota cleaned old operations", {
      contextId,
      removed,
      remaining: recent.length,
    });
  }
}

function recentOperations({ operations }: ContextUsage): ContextUsage["operations"] {
  // The start belongs to the window: an operation exactly 60000 ms old still counts.
  const windowStart = Date.now() - RATE_WINDOW_MS;
  return operations.filter(({ timestamp }) => timestamp >= windowStart);
}

function isIdle({ contextId, concurrentOps, lastOperation }: ContextUsage): boolean {
  return (
    contextId !== APPLICATION_CONTEXT_ID && concurrentOps === 0 && Date.now() - lastOperation > IDLE_LIMIT_MS
  );
}
