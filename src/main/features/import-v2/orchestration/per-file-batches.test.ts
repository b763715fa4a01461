import { beforeEach, expect, it } from "vitest";
import type { ImportAcknowledgment } from "../../../../../shared/imports/import-acknowledgment.ts";
import type { LogAttributes } from "../../../core/logging/named-logger.ts";
import type { ActiveImport } from "./active-import.ts";
import { accept } from "./import-dispatcher.ts";
import { PerFileBatches } from "./per-file-batches.ts";
import { importRequest } from "./testing/start-imports.ts";

const FILES = ["a", "b", "c"].map((name) => ({ path: `/${name}.json`, name: `${name}.json`, size: 1 }));

let dispatched: { importId: string; input: ActiveImport["input"] }[];
let refusedName: string | undefined;
let logs: [message: string, details?: LogAttributes][];
let batches: PerFileBatches;

beforeEach(() => {
  dispatched = [];
  refusedName = undefined;
  logs = [];
  const log = (...entry: [string, LogAttributes?]) => void logs.push(entry);
  batches = new PerFileBatches(
    { debug: log, info: log, warn: log, error: log },
    {
      dispatchSingleImport(importId, input): ImportAcknowledgment {
        if (input.datastoreName === refusedName) return { accepted: false, importId, message: "No room" };
        dispatched.push({ importId, input });
        return accept(importId, "Import operation started");
      },
    },
  );
});

const start = () =>
  batches.start(
    "batch",
    { ...importRequest(), vaultId: "vault-1a", perFileNames: ["A", "B", "C"], datastoreMode: "per-file" },
    FILES,
  );

it("imports the files one after another, past one that can't be imported", () => {
  refusedName = "B";
  expect(start()).toMatchObject({ importId: "batch", message: "Started per-file batch import (1 of 3)" });
  expect(dispatched).toHaveLength(1);
  expect(batches.findInput("batch")).toMatchObject({ vaultId: "vault-1a" });
  batches.advanceBatch(dispatched[0]!.importId, false);
  batches.advanceBatch(dispatched[0]!.importId, false);
  expect(dispatched.map(({ input }) => input.datastoreName)).toEqual(["A", "C"]);
  expect(dispatched[1]!.input).toMatchObject({
    source: { type: "file", path: "/c.json" },
    metadata: { batchId: "batch", batchIndex: 2, batchTotal: 3 },
  });
  expect(dispatched[1]!.input).not.toHaveProperty("datastoreMode");
  batches.advanceBatch(dispatched[1]!.importId, false);
  expect(logs.at(-1)).toEqual([
    "Per-file batch import: complete",
    expect.objectContaining({ completedCount: 3, failedCount: 1, successCount: 2 }),
  ]);
});

it("drops the files that wait when the whole batch is cancelled", () => {
  start();
  const { importId } = dispatched[0]!;
  expect(batches.dropWaitingFiles("batch")).toBe(importId);
  batches.advanceBatch(importId, true);
  expect(dispatched).toHaveLength(1);
  expect(batches.dropWaitingFiles("batch")).toBeUndefined();
});

it("leaves nothing behind when not even the first file can be imported", () => {
  refusedName = "A";
  expect(start()).toMatchObject({ accepted: false, message: "Batch import failed to start: No room" });
  batches.abandonAll();
  expect(logs.map(([message]) => message)).not.toContain("Per-file batch import: abandoned during shutdown");
});
