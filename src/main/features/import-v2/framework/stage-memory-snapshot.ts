/*
 * Turns raw readings of the process's memory into a record for the start or the end of an import
 * stage. A caller takes a reading with captureMemoryUsage, keeps the one from the start and later
 * hands both to buildStageMemorySnapshot, which subtracts them and compares the growth with the
 * budgets in the options. No state is kept between calls, so the caller must carry the earlier
 * reading itself. Without it the snapshot has neither a delta nor a breach.
 */
import { type MemoryTelemetryOptions, resolveMemoryTelemetryOptions } from "./memory-telemetry-options.ts";
import type { ImportTempDbShapeSummary } from "./temp-db-shape.ts";

interface MemoryFigures {
  readonly heapUsedBytes: number;
  readonly heapTotalBytes: number;
  readonly rssBytes: number;
  readonly externalBytes: number;
  readonly arrayBuffersBytes: number;
}

/** One reading of the process's memory. The heap is that of the reading thread. */
export interface ImportMemoryUsageSnapshot extends MemoryFigures {
  readonly timestampMs: number;
}

export interface ImportMemoryThresholdBreach {
  readonly code: "import.memory.heap_delta.warning" | "import.memory.rss_delta.warning";
  readonly metric: "heapUsedBytes" | "rssBytes";
  readonly actualBytes: number;
  readonly thresholdBytes: number;
  readonly severity: "warning";
}

/** The memory at the start or the end of a stage. It tells sizes only, never content. */
export interface ImportStageMemorySnapshot {
  readonly version: 1;
  readonly stage: string;
  readonly phase: "start" | "completed" | "failed";
  readonly timestampMs: number;
  readonly durationMs?: number;
  readonly memory: ImportMemoryUsageSnapshot;
  /** What the stage added; it may be negative. */
  readonly delta?: MemoryFigures;
  readonly thresholds: readonly ImportMemoryThresholdBreach[];
  readonly tempDb?: ImportTempDbShapeSummary;
  /** Why parts are missing. */
  readonly collectionWarnings?: readonly string[];
}

export interface StageMemoryReading
  extends Pick<
    ImportStageMemorySnapshot,
    "stage" | "phase" | "memory" | "durationMs" | "tempDb" | "collectionWarnings"
  > {
  readonly before?: ImportMemoryUsageSnapshot;
  readonly options?: Partial<MemoryTelemetryOptions>;
}

/**
 * Both defaults are evaluated on each call, so a bare call reads the process as it is now. With
 * both arguments given, the result depends on nothing else.
 */
export function captureMemoryUsage(
  usage: NodeJS.MemoryUsage = process.memoryUsage(),
  timestampMs = Date.now(),
): ImportMemoryUsageSnapshot {
  return {
    timestampMs,
    heapUsedBytes: usage.heapUsed,
    heapTotalBytes: usage.heapTotal,
    rssBytes: usage.rss,
    externalBytes: usage.external,
    arrayBuffersBytes: usage.arrayBuffers,
  };
}

export function buildStageMemorySnapshot(reading: StageMemoryReading): ImportStageMemorySnapshot {
  const { stage, phase, memory, before, durationMs, tempDb, collectionWarnings = [], options } = reading;
  const delta = before && subtract(memory, before);
  // Optional parts are spread in only when they exist, so what is absent is a missing key and not
  // one set to undefined. The duration is compared with undefined because a stage of 0 ms must
  // still tell it; an empty list of warnings is dropped.
  return {
    version: 1,
    stage,
    phase,
    timestampMs: memory.timestampMs,
    ...(durationMs !== undefined && { durationMs }),
    memory,
    ...(delta && { delta }),
    thresholds: delta ? findBreaches(delta, resolveMemoryTelemetryOptions(options)) : [],
    ...(tempDb && { tempDb }),
    ...(collectionWarnings.length > 0 && { collectionWarnings }),
  };
}

function subtract(later: MemoryFigures, earlier: MemoryFigures): MemoryFigures {
  return {
    heapUsedBytes: later.heapUsedBytes - earlier.heapUsedBytes,
    heapTotalBytes: later.heapTotalBytes - earlier.heapTotalBytes,
    rssBytes: later.rssBytes - earlier.rssBytes,
    externalBytes: later.externalBytes - earlier.externalBytes,
    arrayBuffersBytes: later.arrayBuffersBytes - earlier.arrayBuffersBytes,
  };
}

/**
 * Growth has to exceed its budget: with a budget of 100 bytes a delta of 100 is no breach, 101 is
 * one. A negative delta passes no budget of zero or more.
 */
function findBreaches(delta: MemoryFigures, options: MemoryTelemetryOptions): ImportMemoryThresholdBreach[] {
  const budgets = [
    ["import.memory.heap_delta.warning", "heapUsedBytes", options.heapDeltaWarningBytes],
    ["import.memory.rss_delta.warning", "rssBytes", options.rssDeltaWarningBytes],
  ] as const;
  return budgets
    .filter(([, metric, thresholdBytes]) => delta[metric] > thresholdBytes)
    .map(([code, metric, thresholdBytes]) => ({
      code,
      metric,
      actualBytes: delta[metric],
      thresholdBytes,
      severity: "warning",
    }));
}
