/*
 * Keeps counters for each context id and throws once one of them has reached the limit for that
 * kind of actor. trackQuery only adds and checkQuota only compares, so callers need both: the
 * check before the work, and the tracking to make it count. A timer clears everybody's counters at
 * once, and it runs until destroy is called.
 */
import type { ExecutionContext } from "../context/execution-context.ts";
import type { ActorType } from "../context/execution-context-state.ts";
import { QuotaExceededError } from "../database-errors.ts";
import type { DatabaseOperation } from "./database-operation.ts";

export interface QuotaLimits {
  readonly maxQueriesPerMinute: number;
  readonly maxReadsPerMinute: number;
  readonly maxWritesPerMinute: number;
  readonly maxDeletesPerMinute: number;
  readonly maxBytesReadPerMinute: number;
  readonly maxBytesWrittenPerMinute: number;
}

export interface QuotaUsage {
  queries: number;
  reads: number;
  writes: number;
  deletes: number;
  bytesRead: number;
  bytesWritten: number;
  /**
   * When these counters were begun, by the first query after a reset, not when the reset happened.
   */
  lastReset: number;
}

const GB = 1024 ** 3;
/**
 * The limits are given per minute, so they mean what they say only while this is one minute.
 */
const RESET_INTERVAL_MS = 60_000;

// Far above what a person's clicks and searches cause: these stop a runaway loop.
const DEFAULT_LIMITS: QuotaLimits = {
  maxQueriesPerMinute: 60_000,
  maxReadsPerMinute: 60_000,
  maxWritesPerMinute: 30_000,
  maxDeletesPerMinute: 30_000,
  maxBytesReadPerMinute: 4 * GB,
  maxBytesWrittenPerMinute: 2 * GB,
};

/**
 * Reads and bytes are left out and follow the general limits. By default, 12,000 queries stop an
 * agent long before 60,000 reads could.
 */
const AGENT_LIMITS = { maxQueriesPerMinute: 12_000, maxWritesPerMinute: 6000, maxDeletesPerMinute: 3000 };
const PLUGIN_LIMITS = { maxQueriesPerMinute: 6000, maxWritesPerMinute: 3000, maxDeletesPerMinute: 1000 };

/** Limits how much database work each actor does in a minute. All start afresh together. */
export class QuotaEnforcer {
  readonly #limits: Readonly<Record<ActorType, QuotaLimits>>;
  readonly #usage = new Map<string, QuotaUsage>();
  readonly #resetTimer: NodeJS.Timeout;

  constructor(limits: Partial<QuotaLimits> = {}) {
    // Later spreads win: the given limits replace the defaults, and for agents and plugins the
    // constants above replace those again. With maxWritesPerMinute set to 2, a user stops at 2
    // writes, an agent at 6000.
    const general = { ...DEFAULT_LIMITS, ...limits };
    this.#limits = {
      app: general,
      user: general,
      agent: { ...general, ...AGENT_LIMITS },
      plugin: { ...general, ...PLUGIN_LIMITS },
    };
    // The minutes are fixed, not sliding: by default, 30,000 writes just before a reset and 30,000
    // just after it all fit.
    this.#resetTimer = setInterval(() => this.#usage.clear(), RESET_INTERVAL_MS);
    // This timer alone must not keep the process running.
    this.#resetTimer.unref();
  }

  /**
   * Counts the application as well, which then shows up in getStats. Bytes given with a delete are
   * not added to a counter.
   */
  trackQuery(
    context: ExecutionContext,
    _database: string,
    operation: DatabaseOperation,
    bytesAffected = 0,
  ): void {
    let usage = this.#usage.get(context.id);
    if (!usage) {
      usage = unused();
      this.#usage.set(context.id, usage);
    }
    usage.queries += 1;
    if (operation === "read") {
      usage.reads += 1;
      usage.bytesRead += bytesAffected;
    } else if (operation === "write") {
      usage.writes += 1;
      usage.bytesWritten += bytesAffected;
    } else {
      usage.deletes += 1;
    }
  }

  checkQuota(context: ExecutionContext): void {
    const { id, type } = context;
    const usage = this.#usage.get(id);
    // No counters means that nothing was tracked since the last reset.
    if (type === "app" || !usage) return;
    const limits = this.#limits[type];
    // If several limits are reached, the error names the first in this order.
    requireBelow(limits.maxQueriesPerMinute, usage.queries, "queries per minute", id);
    requireBelow(limits.maxReadsPerMinute, usage.reads, "reads per minute", id);
    requireBelow(limits.maxWritesPerMinute, usage.writes, "writes per minute", id);
    requireBelow(limits.maxDeletesPerMinute, usage.deletes, "deletes per minute", id);
    requireBelow(limits.maxBytesReadPerMinute, usage.bytesRead, "bytes read per minute", id);
    requireBelow(limits.maxBytesWrittenPerMinute, usage.bytesWritten, "bytes written per minute", id);
  }

  resetQuota(contextId: string): void {
    this.#usage.delete(contextId);
  }

  /**
   * For an actor with counters this is the live object, which goes on counting; otherwise it is a
   * new one that is not kept.
   */
  getQuotaUsage(contextId: string): QuotaUsage {
    return this.#usage.get(contextId) ?? unused();
  }

  getContextLimits(context: ExecutionContext): QuotaLimits {
    return this.#limits[context.type];
  }

  getStats() {
    // Copies the counters, so the result stays as it is while queries go on.
    const usage = [...this.#usage].map(([contextId, counters]) => ({ contextId, ...counters }));
    return { activeContexts: usage.length, usage };
  }

  /**
   * Whatever is tracked after this no longer starts afresh by itself.
   */
  destroy(): void {
    clearInterval(this.#resetTimer);
    this.#usage.clear();
  }
}

function unused(): QuotaUsage {
  return {
    queries: 0,
    reads: 0,
    writes: 0,
    deletes: 0,
    bytesRead: 0,
    bytesWritten: 0,
    lastReset: Date.now(),
  };
}

function requireBelow(limit: number, current: number, limitName: string, contextId: string): void {
  // Reaching is enough: with a limit of 2, the check after the second write throws. A limit of 0
  // throws once the actor has tracked anything at all, as 0 >= 0.
  if (current >= limit) throw new QuotaExceededError(contextId, limitName, current, limit);
}
