import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { ReconciliationCorruptionError } from "../../../features/import-v2/packages/reconciliation-corruption-error.ts";
import { DatastoreOpenPipeline, type DatastoreOpenSteps } from "./datastore-open-pipeline.ts";

const FOLDER = join(tmpdir(), "datastores/mail");

function openPipeline() {
  const calls: string[] = [];
  const step = <Result>(name: string, result: Result) =>
    vi.fn(async () => {
      calls.push(name);
      return result;
    });
  const index = { action: "already-valid", entryCount: 1, indexPath: "" } as const;
  const steps = {
    trimDatastoreEventTrace: step("trim", undefined),
    reconcileDatastoreCommitJournals: step<
      Awaited<ReturnType<DatastoreOpenSteps["reconcileDatastoreCommitJournals"]>>
    >("commits", []),
    reconcileRewindJournalsOnDatastoreOpen: step("rewinds", undefined),
    reaugmentOwedRewindsOnDatastoreOpen: step("reaugment", undefined),
    processPendingCompactions: step("compactions", []),
    reconcilePendingPrunes: step("prunes", []),
    reconcilePendingTailPrunes: step("tail prunes", []),
    ensureResourceIndex: step<Awaited<ReturnType<DatastoreOpenSteps["ensureResourceIndex"]>>>("index", index),
  };
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const pipeline = new DatastoreOpenPipeline(steps, logger);
  const open = () => pipeline.ensureResourceIndexForDatastore(FOLDER, "mail");
  const takeCalls = () => calls.splice(0);
  return { index, logger, open, pipeline, steps, takeCalls };
}

const marker = (importId: string, phaseAtCrash: "starting" | "index-written", outcome = "completed") =>
  ({ importId, phaseAtCrash, outcome }) as Awaited<
    ReturnType<DatastoreOpenSteps["reconcileDatastoreCommitJournals"]>
  >[number];

const ALL_STEPS = [
  "trim",
  "commits",
  "rewinds",
  "reaugment",
  "compactions",
  "prunes",
  "tail prunes",
  "index",
];

it("leaves all for later while the vault's drive is unplugged", async () => {
  const { pipeline, takeCalls } = openPipeline();
  const opening = pipeline.ensureResourceIndexForDatastore("/unplugged/vault/datastores/mail", "mail");
  await expect(opening).rejects.toThrow("The vault's folder is no longer there: /unplugged/vault.");
  expect(takeCalls()).toEqual([]);
});

it("brings a folder in order once, however many ask and whatever fails on the way", async () => {
  const { logger, open, steps, takeCalls } = openPipeline();
  const failure = new Error("The drive is slow");
  for (const name of ["reconcileDatastoreCommitJournals", "processPendingCompactions"] as const) {
    steps[name].mockImplementationOnce(() => Promise.reject(failure));
  }
  await Promise.all([open(), open(), open()]);
  expect(takeCalls()).toEqual(ALL_STEPS.filter((name) => name !== "commits" && name !== "compactions"));
  expect(logger.warn).toHaveBeenCalledTimes(2);
  await open();
  expect(takeCalls()).toEqual([]);
});

it("starts over the next time when somebody else was at work on the folder", async () => {
  const { index, open, pipeline, steps, takeCalls } = openPipeline();
  steps.ensureResourceIndex.mockRejectedValueOnce(new Error("Datastore mail lock is held"));
  await open();
  expect(pipeline.getIndexRebuildState("mail")).toEqual({ rebuiltOnOpen: false, reason: null });
  steps.reconcileDatastoreCommitJournals.mockResolvedValueOnce([marker("a", "starting", "deferred")]);
  await open();
  takeCalls();

  steps.ensureResourceIndex.mockResolvedValueOnce({ ...index, action: "rebuilt", reason: "entries-hash" });
  await open();
  expect(takeCalls()).toEqual(ALL_STEPS.filter((name) => name !== "index"));
  expect(pipeline.getIndexRebuildState("mail")).toEqual({ rebuiltOnOpen: true, reason: "entries-hash" });
  await open();
  expect(takeCalls()).toEqual([]);
});

it.each([
  [[marker("a", "index-written"), marker("b", "starting"), marker("c", "starting", "deferred")], "b"],
  [[marker("a", "starting"), marker("b", "index-written")], undefined],
])("tells the next import once what came of an interrupted one", async (outcomes, importId) => {
  const { open, pipeline, steps } = openPipeline();
  steps.reconcileDatastoreCommitJournals.mockResolvedValueOnce(outcomes);
  await open();
  expect(pipeline.consumeReconciliationOutcome("mail")?.importId).toBe(importId);
  expect(pipeline.consumeReconciliationOutcome("mail")).toBeNull();
});

it("refuses a datastore whose files contradict its journal, every time", async () => {
  const { open, steps, takeCalls } = openPipeline();
  const corruption = new ReconciliationCorruptionError(FOLDER, {} as never, "N+1 manifest is not v2");
  steps.reconcileDatastoreCommitJournals.mockRejectedValue(corruption);
  await expect(open()).rejects.toBe(corruption);
  await expect(open()).rejects.toBe(corruption);
  expect(takeCalls()).toEqual(["trim", "trim"]);
});

it("touches no folder but a datastore's own", async () => {
  const { pipeline, takeCalls } = openPipeline();
  await expect(pipeline.ensureResourceIndexForDatastore("/vault", "..")).rejects.toThrow(
    "Not a datastore's folder",
  );
  expect(takeCalls()).toEqual([]);
});
