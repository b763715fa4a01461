import { expect, it } from "vitest";
import { summarizeMemoryTelemetry } from "./import-memory-telemetry.ts";

const record = {
  version: 1,
  generatedAtMs: 1,
  importId: "import-1",
  snapshotCount: 2,
  maxSnapshots: 32,
  maxSerializedBytes: 65_536,
  truncatedSnapshots: 0,
  thresholdCounts: {},
};

it("names the latest of equal peaks and the largest table", () => {
  const memory = { heapUsedBytes: 10, rssBytes: 20 };
  const tables = [5, 9, 9].map((approximateBytes, index) => ({
    tableName: `table${index}`,
    rowCount: 1,
    approximateBytes,
  }));
  const tempDb = { tableCount: 3, totalRows: 3, approximateBytes: 23, tables };
  const snapshots = [
    { stage: "parsing", phase: "completed", timestampMs: 1, memory, tempDb },
    { stage: "writing", phase: "start", timestampMs: 2, memory: { ...memory, rssBytes: 15 } },
  ];
  expect(summarizeMemoryTelemetry({ ...record, snapshots })).toMatchObject({
    lastSnapshot: { stage: "writing", heapUsedBytes: 10, rssBytes: 15 },
    peak: { heapUsedBytes: 10, heapStage: "writing", rssBytes: 20, rssStage: "parsing" },
    tempDb: { totalRows: 3, largestTable: { name: "table1", rowCount: 1, approximateBytes: 9 } },
    retention: { operationScoped: true, maxSnapshots: 32, maxSerializedBytes: 65_536 },
  });
});

it("takes an empty record but no other version", () => {
  expect(summarizeMemoryTelemetry({ ...record, snapshots: [] })).toMatchObject({
    lastSnapshot: null,
    peak: { heapUsedBytes: 0, heapStage: null },
    tempDb: null,
  });
  expect(summarizeMemoryTelemetry({ ...record, version: 2, snapshots: [] })).toBeNull();
});
