/*
 * Checks how the limits are resolved, when a stage's growth counts as a breach, and how the record
 * of snapshots is trimmed. The snapshots are built from made-up readings in which only the used
 * heap varies, so no other budget can be exceeded. Stubbed environment variables are undone after
 * each test, because the limits are read from the environment at each call.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { appendMemoryTelemetrySnapshot } from "./memory-telemetry.ts";
import { resolveMemoryTelemetryOptions } from "./memory-telemetry-options.ts";
import { buildStageMemorySnapshot, type ImportMemoryUsageSnapshot } from "./stage-memory-snapshot.ts";

afterEach(() => vi.unstubAllEnvs());

const MIB = 1024 * 1024;

function reading(heapUsedBytes: number, timestampMs = 1): ImportMemoryUsageSnapshot {
  return {
    timestampMs,
    heapUsedBytes,
    heapTotalBytes: 0,
    rssBytes: 0,
    externalBytes: 0,
    arrayBuffersBytes: 0,
  };
}

function grownBy(bytes: number, timestampMs = 1) {
  const memory = reading(bytes, timestampMs);
  return buildStageMemorySnapshot({ stage: "diff", phase: "completed", memory, before: reading(0) });
}

describe("the limits", () => {
  // A blank is dropped before `Number` could turn it into 0, "many" gives NaN, "-1" is below the
  // least value allowed, and "1.5" is no integer.
  it.each(["", " ", "many", "-1", "1.5"])("ignore %j in the environment", (value) => {
    vi.stubEnv("KESTRUNE_IMPORT_MEMORY_HEAP_DELTA_WARNING_BYTES", value);
    expect(resolveMemoryTelemetryOptions().heapDeltaWarningBytes).toBe(128 * MIB);
  });

  it("take 0 for a budget, but never keep nothing", () => {
    vi.stubEnv("KESTRUNE_IMPORT_MEMORY_HEAP_DELTA_WARNING_BYTES", "0");
    // This limit must be at least 1, so 0 is passed over and the default of 32 holds.
    vi.stubEnv("KESTRUNE_IMPORT_MEMORY_TELEMETRY_MAX_SNAPSHOTS", "0");
    expect(resolveMemoryTelemetryOptions()).toMatchObject({ heapDeltaWarningBytes: 0, maxSnapshots: 32 });
  });
});

it("notes a stage that adds more than its budget, and not one that adds just as much", () => {
  expect(grownBy(128 * MIB).thresholds).toEqual([]);
  expect(grownBy(128 * MIB + 1).thresholds).toMatchObject([
    { code: "import.memory.heap_delta.warning", metric: "heapUsedBytes", actualBytes: 128 * MIB + 1 },
  ]);
});

it("keeps the newest snapshots within the limits and counts the others", () => {
  const first = appendMemoryTelemetrySnapshot(undefined, "import-1", grownBy(200 * MIB, 5), {
    maxSnapshots: 1,
  });
  expect(first).toMatchObject({ thresholdCounts: { "import.memory.heap_delta.warning": 1 } });
  const second = appendMemoryTelemetrySnapshot(first, "import-1", grownBy(1, 9), { maxSnapshots: 1 });
  // The first snapshot has gone and its breach with it, while `generatedAtMs` still is the time of
  // that first one.
  expect(second).toMatchObject({
    generatedAtMs: 5,
    snapshotCount: 1,
    truncatedSnapshots: 1,
    thresholdCounts: {},
    snapshots: [{ timestampMs: 9 }],
  });
  // Not even an empty record fits into 1 byte, so both snapshots go: 1 dropped before + 2 now = 3.
  const third = appendMemoryTelemetrySnapshot(second, "import-1", grownBy(1), { maxSerializedBytes: 1 });
  expect(third).toMatchObject({ snapshotCount: 0, truncatedSnapshots: 3 });
});
