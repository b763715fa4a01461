/*
 * Keeps a bounded record of one import's memory snapshots and lets an error carry it. Each append
 * builds a new record from the previous one: it first cuts to the allowed number of snapshots,
 * then drops the oldest until the JSON fits. The record travels as a property of the error and is
 * parsed again when read back.
 */
import { type ImportMemoryTelemetry, parseMemoryTelemetry } from "../../../libs/import-memory-telemetry.ts";
import { type MemoryTelemetryOptions, resolveMemoryTelemetryOptions } from "./memory-telemetry-options.ts";
import type { ImportStageMemorySnapshot } from "./stage-memory-snapshot.ts";

/** The record with one more snapshot, and without the oldest ones that exceed its limits. */
export function appendMemoryTelemetrySnapshot(
  current: ImportMemoryTelemetry | undefined,
  importId: string,
  snapshot: ImportStageMemorySnapshot,
  options?: Partial<MemoryTelemetryOptions>,
): ImportMemoryTelemetry {
  const { maxSnapshots, maxSerializedBytes } = resolveMemoryTelemetryOptions(options);
  const all = [...(current?.snapshots ?? []), snapshot];
  const droppedBefore = current?.truncatedSnapshots ?? 0;
  // Rebuilds the whole record, so that its counts match the snapshots kept. `dropped` covers only
  // this call and is added to the earlier total.
  const withoutOldest = (dropped: number): ImportMemoryTelemetry => {
    const snapshots = all.slice(dropped);
    return {
      version: 1,
      generatedAtMs: current?.generatedAtMs ?? snapshot.timestampMs,
      importId,
      snapshotCount: snapshots.length,
      maxSnapshots,
      maxSerializedBytes,
      truncatedSnapshots: droppedBefore + dropped,
      thresholdCounts: countBreaches(snapshots),
      snapshots,
    };
  };
  let dropped = Math.max(0, all.length - maxSnapshots);
  let record = withoutOldest(dropped);
  // Measures the bytes of the entire record, not just of its snapshots. The check for 0 ends the
  // loop when even an empty record is too large.
  while (record.snapshotCount > 0 && Buffer.byteLength(JSON.stringify(record)) > maxSerializedBytes) {
    dropped++;
    record = withoutOldest(dropped);
  }
  return record;
}

export function readMemoryTelemetryFromError(error: unknown): ImportMemoryTelemetry | undefined {
  // `in` throws on primitives and null, so those are ruled out first.
  if (typeof error !== "object" || error === null || !("memoryTelemetry" in error)) return undefined;
  return parseMemoryTelemetry(error.memoryTelemetry) ?? undefined;
}

export function attachMemoryTelemetryToError(
  error: Error,
  telemetry: ImportMemoryTelemetry | undefined,
): void {
  if (telemetry) Object.assign(error, { memoryTelemetry: telemetry });
}

function countBreaches(snapshots: readonly ImportStageMemorySnapshot[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { code } of snapshots.flatMap(({ thresholds }) => thresholds)) {
    counts[code] = (counts[code] ?? 0) + 1;
  }
  return counts;
}
