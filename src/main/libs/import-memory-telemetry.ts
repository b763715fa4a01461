import { z } from "zod";
import type { ImportStageMemorySnapshot } from "../features/import-v2/framework/stage-memory-snapshot.ts";

const TelemetrySchema = z.object({
  version: z.literal(1),
  generatedAtMs: z.number(),
  importId: z.string(),
  snapshotCount: z.number(),
  maxSnapshots: z.number(),
  maxSerializedBytes: z.number(),
  truncatedSnapshots: z.number(),
  thresholdCounts: z.record(z.string(), z.unknown()),
  snapshots: z.array(z.custom<ImportStageMemorySnapshot>()),
});

export type ImportMemoryTelemetry = z.infer<typeof TelemetrySchema>;
export type ImportMemoryTelemetrySummary = ReturnType<typeof summarize>;

/** The value as the memory record of an import, or null when it is none. Its snapshots are taken on trust. */
export function parseMemoryTelemetry(value: unknown): ImportMemoryTelemetry | null {
  return TelemetrySchema.safeParse(value).data ?? null;
}

export function summarizeMemoryTelemetry(value: unknown): ImportMemoryTelemetrySummary | null {
  const telemetry = parseMemoryTelemetry(value);
  return telemetry && summarize(telemetry);
}

function summarize(telemetry: ImportMemoryTelemetry) {
  const { snapshots, maxSnapshots, maxSerializedBytes } = telemetry;
  const last = snapshots.at(-1);
  return {
    version: 1,
    snapshotCount: telemetry.snapshotCount,
    truncatedSnapshots: telemetry.truncatedSnapshots,
    thresholdCounts: telemetry.thresholdCounts,
    lastSnapshot: last ? summarizeSnapshot(last) : null,
    peak: findPeak(snapshots),
    tempDb: summarizeTempDb(snapshots.findLast(({ tempDb }) => tempDb)?.tempDb),
    retention: { operationScoped: true, maxSnapshots, maxSerializedBytes },
  };
}

function summarizeSnapshot({
  stage,
  phase,
  timestampMs,
  durationMs,
  memory,
  delta,
}: ImportStageMemorySnapshot) {
  return {
    stage,
    phase,
    timestampMs,
    ...(durationMs !== undefined && { durationMs }),
    heapUsedBytes: memory.heapUsedBytes,
    rssBytes: memory.rssBytes,
    ...(delta && { heapDeltaBytes: delta.heapUsedBytes, rssDeltaBytes: delta.rssBytes }),
  };
}

// Of equal readings the later one counts.
function findPeak(snapshots: readonly ImportStageMemorySnapshot[]) {
  const peak = {
    heapUsedBytes: 0,
    heapStage: null as string | null,
    rssBytes: 0,
    rssStage: null as string | null,
  };
  for (const { stage, memory } of snapshots) {
    if (memory.heapUsedBytes >= peak.heapUsedBytes) {
      peak.heapUsedBytes = memory.heapUsedBytes;
      peak.heapStage = stage;
    }
    if (memory.rssBytes >= peak.rssBytes) {
      peak.rssBytes = memory.rssBytes;
      peak.rssStage = stage;
    }
  }
  return peak;
}

function summarizeTempDb(shape: ImportStageMemorySnapshot["tempDb"]) {
  if (!shape) return null;
  const { tableCount, totalRows, approximateBytes, tables } = shape;
  const largest = tables.toSorted((a, b) => b.approximateBytes - a.approximateBytes)[0];
  return {
    tableCount,
    totalRows,
    approximateBytes,
    largestTable: largest
      ? { name: largest.tableName, rowCount: largest.rowCount, approximateBytes: largest.approximateBytes }
      : null,
  };
}
