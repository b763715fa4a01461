/*
 * Drives `PerFileBatches` with a dispatcher that imports nothing: it writes down what it is given,
 * or refuses the file whose datastore name is `refusedName`. The tests play the part of the
 * running imports by calling `noteEnd` with the ids written down, then read the batch's state and
 * its logs.
 */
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

/**
 * There are three names. With more files than that, the later ones fall back on the file's own
 * name.
 */
const start = (files = FILES) =>
  batches.start(
    "batch",
    { ...importRequest(), vaultId: "vault-1a", perFileNames: ["A", "B", "C"], datastoreMode: "per-file" },
    files,
  );

it("queues all files at once, past one that can't be imported, and counts how they end", async () => {
  refusedName = "B";
  const answer = await start();
  expect(answer).toMatchObject({ importId: "batch", message: "Started per-file batch import (1 of 3)" });
  expect(dispatched.map(({ input }) => input.datastoreName)).toEqual(["A", "C"]);
  // C is the second to be dispatched but has index 2, as the index is its place among all files,
  // the refused B included.
  expect(dispatched[1]!.input).toMatchObject({
    source: { type: "file", path: "/c.json" },
    metadata: { batchId: "batch", batchIndex: 2, batchTotal: 3 },
  });
  expect(dispatched[1]!.input).not.toHaveProperty("datastoreMode");
  expect(batches.findInput("batch")).toMatchObject({ vaultId: "vault-1a" });
  const [a, c] = dispatched.map(({ importId }) => importId);
  expect(answer).toMatchObject({ importIds: [a, null, c] });
  expect(batches.listUnfinished("batch")).toEqual([a, c]);
  batches.noteEnd(a!, false);
  // A repeated end must not count. Otherwise B's refusal and two ends of A would make 3 of 3, and
  // the batch would close while C still runs.
  batches.noteEnd(a!, false);
  expect(batches.listUnfinished("batch")).toEqual([c]);
  batches.noteEnd(c!, false);
  // The three are B's refusal, A and C. One failed, which leaves 3 - 1 = 2 successes.
  expect(logs.at(-1)).toEqual([
    "Per-file batch import: complete",
    expect.objectContaining({ completedCount: 3, failedCount: 1, successCount: 2 }),
  ]);
});

it("leaves nothing behind when not even the first file can be imported", async () => {
  refusedName = "A";
  expect(await start()).toMatchObject({ accepted: false, message: "Batch import failed to start: No room" });
  expect(dispatched).toEqual([]);
  // Warns of each batch that is still pending, so the missing warning shows that the refused one
  // is gone.
  batches.abandonAll();
  expect(logs.map(([message]) => message)).not.toContain("Per-file batch import: abandoned during shutdown");
});

const isBatch = (id: string) => id === "batch";

it.each([
  { event: "somebody cancels them", interrupt: () => batches.stopQueueing(isBatch), isAll: false },
  { event: "the application ends", interrupt: () => batches.queueRest(), isAll: true },
])("knows which of many files are queued when $event in the middle", async ({ interrupt, isAll }) => {
  const files = Array.from({ length: 1000 }, () => FILES[0]!);
  // Not awaited, so that the interruption comes while files are still being queued.
  const answer = start(files);
  const countBefore = dispatched.length;
  expect(countBefore).toBeLessThan(files.length);
  interrupt();
  expect(await answer).toMatchObject({ importIds: dispatched.map(({ importId }) => importId) });
  expect(dispatched).toHaveLength(isAll ? files.length : countBefore);
  for (const { importId } of dispatched) batches.noteEnd(importId, false);
  // Files left out were counted as failed at once. Had 10 been queued, 990 would count then and
  // the loop above would add the last 10, which closes the batch.
  expect(batches.findInput("batch")).toBeUndefined();
});
