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
  lastReset: number;
}

const GB = 1024 ** 3;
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

const LIMITS_BY_TYPE: Partial<Record<ActorType, Partial<QuotaLimits>>> = {
  agent: { maxQueriesPerMinute: 12_000, maxWritesPerMinute: 6000, maxDeletesPerMinute: 3000 },
  plugin: { maxQueriesPerMinute: 6000, maxWritesPerMinute: 3000, maxDeletesPerMinute: 1000 },
};

const CHECKS = [
  ["queries", "maxQueriesPerMinute", "queries per minute"],
  ["reads", "maxReadsPerMinute", "reads per minute"],
  ["writes", "maxWritesPerMinute", "writes per minute"],
  ["deletes", "maxDeletesPerMinute", "deletes per minute"],
  ["bytesRead", "maxBytesReadPerMinute", "bytes read per minute"],
  ["bytesWritten", "maxBytesWrittenPerMinute", "bytes written per minute"],
] as const;

/** Limits how much database work each actor does in a minute. All start afresh together. */
export class QuotaEnforcer {
  readonly #limits: QuotaLimits;
  readonly #usage = new Map<string, QuotaUsage>();
  readonly #resetTimer: NodeJS.Timeout;

  constructor(limits: Partial<QuotaLimits> = {}) {
    this.#limits = { ...DEFAULT_LIMITS, ...limits };
    this.#resetTimer = setInterval(() => this.#usage.clear(), RESET_INTERVAL_MS);
    this.#resetTimer.unref();
  }

  trackQuery(
    context: ExecutionContext,
    _database: string,
    operation: DatabaseOperation,
    bytesAffected = 0,
  ): void {
    const usage = this.getQuotaUsage(context.id);
    this.#usage.set(context.id, usage);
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
    const usage = this.#usage.get(context.id);
    if (context.type === "app" || !usage) return;
    const limits = this.getContextLimits(context);
    for (const [counter, limit, name] of CHECKS) {
      if (usage[counter] < limits[limit]) continue;
      throw new QuotaExceededError(context.id, name, usage[counter], limits[limit]);
    }
  }

  resetQuota(contextId: string): void {
    this.#usage.delete(contextId);
  }

  getQuotaUsage(contextId: string): QuotaUsage {
    return this.#usage.get(contextId) ?? unused();
  }

  getContextLimits(context: ExecutionContext): QuotaLimits {
    return { ...this.#limits, ...LIMITS_BY_TYPE[context.type] };
  }

  getStats() {
    const usage = [...this.#usage].map(([contextId, counters]) => ({ contextId, ...counters }));
    return { activeContexts: usage.length, usage };
  }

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
