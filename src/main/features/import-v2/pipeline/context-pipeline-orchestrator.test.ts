/*
 * Tests the orchestrator against a real vault in a temporary folder, with small fake stages in
 * place of the real ones. The first tests check which rows and references the preparation creates
 * or adopts, above all the event's type and number. The later ones check how stages are held back,
 * fail and are summed up.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { createRawDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { tempDbBlock } from "../framework/testing/open-temp-database.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import { readRecoverySource } from "./recovery-source.ts";
import { createTestVault, type TestVault } from "./testing/import-worker-run.ts";
import { contextOptions, createOrchestrator } from "./testing/pipeline-context.ts";

/**
 * Builds a stage that needs nothing and provides metadata under its own name, unless needs says
 * otherwise.
 */
function stage(
  name: string,
  execute: (context: PipelineContext) => void = () => {},
  needs: Partial<Pick<ContextPipelineStage, "requiresTables" | "requiresMetadata">> = {},
): ContextPipelineStage {
  return {
    name,
    requiresTables: [],
    requiresMetadata: [],
    providesMetadata: name,
    ...needs,
    // The async wrapper turns a synchronous throw of the given function into a rejected promise,
    // as from a real stage.
    execute: async (context) => execute(context),
  };
}

function provide(key: string, metadata: unknown) {
  return (context: PipelineContext) => context.provide(key, metadata);
}

/**
 * The details end up on the ImportError; with fatal set to true in them, the orchestrator stops
 * even where it would otherwise go on.
 */
function fail(details?: Record<string, unknown>): () => void {
  return () => {
    throw new ImportError(ImportErrorCode.EXTRACTION_FAILED, "The file is broken", details);
  };
}

/**
 * The guid "known" is what the tests pass as datastoreId, and the status decides which type of
 * event follows.
 */
function addDatastore({ client }: TestVault, status: string): void {
  const datasource = addRow(client.db, "datasource", { name: "pdf" });
  addRow(client.db, "datastore", { guid: "known", name: "Papers", datasource, status });
}

describe("the records of an import", () => {
  it("are a datastore and an event that bear its id, and a data source by its own name", async () => {
    // The vault starts empty, so the preparation has to create all three rows itself.
    const vault = await createTestVault();
    const source = { type: "file", path: `${vault.folder}/graph.edn`, name: "graph.edn", size: 1 } as const;
    const options = await contextOptions(vault, { datasourceName: "roam", source });
    const { refs } = await createOrchestrator(vault).prepareContext(options);
    expect(vault.client.db.all("SELECT * FROM datastore")).toMatchObject([
      {
        _id: refs.datastoreId,
        guid: options.importId,
        status: "pending",
        source_domain: "roam-research",
        source_uri: source.path,
      },
    ]);
    // The request said "roam", but the row bears the canonical name.
    expect(vault.client.db.all("SELECT _id, name FROM datasource")).toEqual([
      { _id: refs.datasourceId, name: "roam-research" },
    ]);
    expect(vault.client.db.all("SELECT _id, guid FROM event")).toEqual([
      { _id: refs.eventId, guid: options.importId },
    ]);
    // A new datastore has no events, so its first one gets the number 1.
    expect(refs).toMatchObject({ eventType: "import", eventSequence: 1, isReparseMode: false });
    const metadata = createRawDatastoreMetadataKv(vault.client.raw);
    expect(readRecoverySource(metadata, refs.datastoreId!)).toEqual({ source });
  });

  it("keep the whole request for a repetition, without its secrets", async () => {
    const vault = await createTestVault();
    const source = { type: "data", data: { mode: "remote-api" } } as const;
    // Secrets stand at two depths, to show that nested objects are cleared too while their
    // harmless neighbours stay.
    const pluginConfig = { dataset: "reader", apiToken: "s3cret", service: { password: "s3cret", page: 1 } };
    const options = await contextOptions(vault, { datasourceName: "readwise", source, pluginConfig });
    const { refs } = await createOrchestrator(vault).prepareContext(options);
    const metadata = createRawDatastoreMetadataKv(vault.client.raw);
    expect(readRecoverySource(metadata, refs.datastoreId!)).toEqual({
      source,
      pluginConfig: { dataset: "reader", service: { page: 1 } },
    });
    // The mode "remote-api" of the source is kept as the intake method "api".
    expect(metadata.read(refs.datastoreId!, "readwiseIntakeMethod")).toBe("api");
    expect(metadata.read(refs.datastoreId!, "readwiseDataset")).toBe("reader");
  });

  // A pending datastore has no finished import yet, so a further run is still its import. An
  // active one gets an update, unless a reparse is forced.
  it.each([
    ["active", {}, "update"],
    ["pending", {}, "import"],
    ["active", { forceReparse: true }, "reparse"],
  ])("name a datastore that is %s with %j: %s", async (status, input, eventType) => {
    const vault = await createTestVault();
    addDatastore(vault, status);
    const options = await contextOptions(vault, { datasourceName: "pdf", datastoreId: "known", ...input });
    const { refs } = await createOrchestrator(vault).prepareContext(options);
    expect(refs).toMatchObject({ datastoreGuid: "known", datastoreName: "Papers", eventType });
    // The datastore was found by its guid, so no second row may appear.
    expect(vault.client.db.get("SELECT COUNT(*) AS count FROM datastore")).toEqual({ count: 1 });
  });

  it("number the event above all that were recorded, staged or left on disk", async () => {
    const vault = await createTestVault();
    addDatastore(vault, "active");
    // Each call prepares a fresh context against the same vault, so the second sees the row added
    // in between.
    const prepare = async () => {
      const options = await contextOptions(vault, { datasourceName: "pdf", datastoreId: "known" });
      return (await createOrchestrator(vault).prepareContext(options)).refs.eventSequence;
    };
    // A folder alone, with no event in the vault, already takes up the number 3.
    mkdirSync(join(vault.folder, "datastores/known/events/3"), { recursive: true });
    expect(await prepare()).toBe(4);
    // The rewind's sequence 7 now exceeds the folder's 3, so the next number is 8.
    addRow(vault.client.db, "event_rewind", {
      event_id: addRow(vault.client.db, "event", { type: 8 }),
      datastore_guid: "known",
      event_sequence: 7,
    });
    expect(await prepare()).toBe(8);
  });

  it("refuse a datastore that is gone", async () => {
    const vault = await createTestVault();
    const options = await contextOptions(vault, { datastoreId: "gone" });
    await expect(createOrchestrator(vault).prepareContext(options)).rejects.toThrow(
      "Datastore not found: gone",
    );
  });
});

it("counts the events of a datastore whose records are given", async () => {
  const vault = await createTestVault();
  addDatastore(vault, "active");
  const { db } = vault.client;
  // Two imports and one update make three events. The rows are given no sequence of their own, so
  // the count decides: 3 + 1 = 4.
  for (const table of ["event_import", "event_import", "event_update"]) {
    addRow(db, table, { event_id: addRow(db, "event", { type: 1 }), datastore: 1, datastore_guid: "known" });
  }
  const refs = { datastoreId: 1, datastoreGuid: "known" };
  const context = await createOrchestrator(vault).prepareContext({ ...(await contextOptions(vault)), refs });
  // The exact comparison also shows that adopted references bring no event type or other records
  // with them.
  expect(context.refs).toEqual({ ...refs, eventSequence: 4 });
});

describe("stages", () => {
  it("run only when their tables have rows and their metadata is there", async () => {
    const vault = await createTestVault();
    const orchestrator = createOrchestrator(vault);
    // The test gives new_state a row but leaves hierarchy empty and never provides "parsing", so
    // one table and one key are missing.
    const needs = { requiresTables: ["new_state", "hierarchy"], requiresMetadata: ["parsing"] };
    orchestrator.registerStages([stage("persistence", () => {}, needs)]);
    const context = await orchestrator.prepareContext(await contextOptions(vault));
    await context.tempDb.insertNewStateBlocksBatch([tempDbBlock("a")]);
    // A name without a registered stage is passed over silently.
    await expect(orchestrator.runStages(context, ["unknown", "persistence"])).rejects.toThrow(
      "Stage 'persistence' has unmet dependencies: missing tables: hierarchy; missing metadata: parsing",
    );
    // The check fails before the stage starts, so its error is thrown but not added to the
    // context's list.
    expect(context.errors).toEqual([]);
  });

  it("end the import when one fails, and leave what they needed of memory with the error", async () => {
    const vault = await createTestVault();
    const orchestrator = createOrchestrator(vault);
    orchestrator.registerStages([stage("extraction", fail()), stage("cleanup", provide("cleanup", {}))]);
    const context = await orchestrator.prepareContext(await contextOptions(vault));
    const completed: unknown[] = [];
    const run = orchestrator.runStages(context, ["extraction", "cleanup"], {
      onStageCompleted: (name, _durationMs, success, message) => completed.push([name, success, message]),
    });
    // One snapshot is from the start of the stage and one from its failure.
    await expect(run).rejects.toMatchObject({ memoryTelemetry: { snapshotCount: 2 } });
    // The second stage is absent, because the error leaves the loop before its turn.
    expect(completed).toEqual([["extraction", false, "The file is broken"]]);
    expect(await context.tempDb.getStageStats("extraction")).toMatchObject({ status: "failed" });
    // The failure also stays in the context, so a result can't be made of it afterwards.
    expect(() => orchestrator.finalizeResult(context, new Map())).toThrow(
      "Pipeline failed with 1 fatal error(s): The file is broken",
    );
  });

  it("may fail where the import goes on without them, unless the error is fatal", async () => {
    const vault = await createTestVault();
    const orchestrator = createOrchestrator(vault, { continueOnRecoverableErrors: true });
    orchestrator.registerStages([stage("extraction", fail()), stage("cleanup", provide("cleanup", {}))]);
    // The first stage fails and the second still runs, so the call resolves and carries the error
    // in its result.
    const result = await orchestrator.execute(await contextOptions(vault));
    expect(result.errors).toMatchObject([{ code: "EXTRACTION_FAILED", recoverable: true }]);

    // Set up with the same tolerance, so only the fatal detail can account for the different
    // outcome.
    const strict = createOrchestrator(vault, { continueOnRecoverableErrors: true });
    strict.registerStage(stage("extraction", fail({ fatal: true })));
    await expect(strict.execute(await contextOptions(vault))).rejects.toThrow("The file is broken");
  });

  it("are summed up in the result", async () => {
    const vault = await createTestVault();
    const orchestrator = createOrchestrator(vault);
    // The stages do no work and only provide figures, each under the key where the result looks
    // for them.
    orchestrator.registerStages([
      stage("transformation", provide("transformation", { blockCount: 5, pluginMetadata: { pages: 2 } })),
      stage("diff", provide("diff", { stats: { added: 3, modified: 1, deleted: 0, unchanged: 1 } })),
      stage(
        "persistence",
        provide("persistence", { statistics: { datastore: { wordCount: 9, charCount: 40 } } }),
      ),
      stage(
        "cleanup",
        provide("cleanup", { resourceCount: 2, resourcesCopied: 1, artifactsReady: ["blocks"] }),
      ),
    ]);
    const options = await contextOptions(vault);
    const context = await orchestrator.prepareContext(options);
    await orchestrator.runStages(context, ["transformation", "diff", "persistence", "cleanup"]);
    // Durations are given by hand to make the sums predictable: 5 + 2 = 7. The extraction isn't
    // among them and has to show up as 0.
    const durations = new Map([
      ["transformation", 5],
      ["duplicate-resolution", 2],
    ]);
    // The path joins the vault's name, the datastore's guid, which is the import's id here, and
    // event number 1. The cleanup gave no deduplicated figure, so the result shows 0.
    expect(orchestrator.finalizeResult(context, durations)).toMatchObject({
      importId: options.importId,
      eventPackagePath: `vault://vault-1/datastores/${options.importId}/events/1/metadata.json`,
      artifactsReady: ["blocks"],
      pluginMetadata: { pages: 2 },
      statistics: {
        datastore: { blockCount: 5, wordCount: 9, charCount: 40 },
        activity: { blocksAdded: 3, blocksModified: 1, blocksUnchanged: 1 },
        timing: { totalDuration: 7, stages: { transformation: 5, extraction: 0 } },
        resources: { total: 2, copied: 1, deduplicated: 0 },
      },
    });
  });
});
