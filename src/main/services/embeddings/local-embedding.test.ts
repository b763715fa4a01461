/*
 * Runs local embedding from end to end: small model files go to a temporary folder, each test
 * starts its own worker pool, and the pool is reached either through a provider, for queries and
 * batches, or through persist, for jobs that write vectors to a database file. What such a job
 * wrote is read back over a separate connection. The last two tests depend on timing: a search or
 * a cancellation has to arrive while a long job is still under way.
 */
import { statSync, symlinkSync, truncateSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { writeEmbeddingModel } from "../../../../tests/support/tiny-models/write-embedding-model.ts";
import { WorkerPayloadFactory } from "../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../core/workers/worker-pool-subsystem.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { WorkerSemanticDbClient } from "../vectors/workers/worker-semantic-db-client.ts";
import type { LocalEmbedPersistResult, LocalEmbedPersistTask } from "./local-embed-task.ts";
import { getLocalLlamaStatusStore } from "./local-llama-status-store.ts";
import { createEmbeddingProvider } from "./providers/create-embedding-provider.ts";
import { l2Norm, l2Normalize } from "./providers/l2-normalize.ts";
import { startWorkerPool } from "./testing/start-worker-pool.ts";
import { textRecord } from "./testing/text-record.ts";

function modelFile(folder: string, name: string): string {
  const path = join(folder, name);
  writeEmbeddingModel(path);
  return path;
}

/**
 * Fills in the kind and the model key, which the type keeps callers from passing, so that all jobs
 * here write under one key.
 */
function persist(
  workerPool: WorkerPoolSubsystem,
  task: Omit<LocalEmbedPersistTask, "kind" | "modelKey">,
  abortSignal?: AbortSignal,
) {
  const data = { kind: "embed-and-persist", modelKey: "local-llama:tiny", ...task };
  const payload = WorkerPayloadFactory.createForTest("localEmbed", data);
  return workerPool.runTask<LocalEmbedPersistResult>(payload, abortSignal && { abortSignal });
}

/**
 * Opens a connection of its own, so it can look into the file while a job is still writing. Only
 * items with a row in sem_vec_text_768 come back, keyed by GUID, and vec_to_json turns each stored
 * vector into text that JSON.parse can read.
 */
function storedVectors(semanticDbPath: string): Map<string, number[]> {
  const client = new WorkerSemanticDbClient(semanticDbPath);
  client.connect();
  const rows = client.connection.all<{ id: string; vector: string }>(
    `SELECT canonical_guid AS id, vec_to_json(embedding) AS vector
     FROM semantic_items JOIN sem_vec_text_768 ON item_id = id`,
  );
  client.close();
  return new Map(rows.map(({ id, vector }) => [id, JSON.parse(vector)]));
}

it("A model on this machine finds what a text is about, and the window learns how it fares", async () => {
  const workerPool = await startWorkerPool();
  const modelPath = modelFile(tempFolder(), "tiny.gguf");
  const provider = createEmbeddingProvider("local-llama", { modelPath, workerPool });
  const statusStore = getLocalLlamaStatusStore();

  await expect(provider.validateApiKey()).resolves.toEqual({ ok: true });
  expect(provider.requiresNormalization).toBe(true);
  expect(statusStore.getSnapshot()).toMatchObject({ loaded: true, modelName: "tiny.gguf", lastError: null });

  const texts = ["bread rises in a warm kitchen", "the train to Vienna leaves at noon"];
  const [bread, train] = (await provider.embedBatch(texts, "document")).map(l2Normalize);
  const query = l2Normalize(await provider.embedQuery("when does the train leave"));
  // With both vectors at length 1, the dot product is the cosine of the angle between them, which
  // is why the provider's raw vectors are normalized first.
  const similarity = (vector: number[]) => vector.reduce((sum, value, at) => sum + value * query[at]!, 0);
  expect(similarity(train!)).toBeGreaterThan(similarity(bread!));
  // Longer than the model can read, and without anything to read.
  const [long, empty] = await provider.embedBatch(["bread and trains ".repeat(5000), ""], "document");
  // An empty text keeps its place with an empty vector, so results still match the texts by index;
  // the other one, 85,000 characters long, still gives a full vector.
  expect([long!.length, empty!.length]).toEqual([768, 0]);

  const narrow = createEmbeddingProvider("local-llama", { modelPath, workerPool, dimensions: 1024 });
  const error = "LOCAL_LLAMA_DIM_MISMATCH: model emits 768-dim vectors but vault expects 1024-dim";
  await expect(narrow.validateApiKey()).resolves.toEqual({ ok: false, error });
  expect(statusStore.getSnapshot()).toMatchObject({
    loaded: false,
    modelName: "tiny.gguf",
    lastError: error,
  });
});

it("Files that hold no model are refused, and another one can be loaded after them", async () => {
  const workerPool = await startWorkerPool();
  const folder = tempFolder();
  const short = modelFile(folder, "short.gguf");
  // Only the end is cut off: the path still resolves, so the failure comes from loading and has
  // another message than that of the missing file.
  truncateSync(short, statSync(short).size - 100);
  const open = (modelPath: string) => createEmbeddingProvider("local-llama", { modelPath, workerPool });
  await expect(open(join(folder, "gone.gguf")).embedQuery("a")).rejects.toThrow(
    "LOCAL_LLAMA_LOAD_ERROR: LOCAL_LLAMA_INVALID_MODEL: path does not resolve (gone.gguf)",
  );
  await expect(open(short).embedQuery("a")).rejects.toThrow("LOCAL_LLAMA_LOAD_ERROR: model load failed");
  await expect(open(modelFile(folder, "good.gguf")).embedQuery("a")).resolves.toHaveLength(768);
});

it("Records are written with vectors of length 1 while searches go on, and removed blocks go", async () => {
  const workerPool = await startWorkerPool();
  const folder = tempFolder();
  const semanticDbPath = join(folder, "semantic.db");
  const modelPath = modelFile(folder, "tiny.gguf");
  const link = join(folder, "link.gguf");
  symlinkSync(modelPath, link);
  // Gives the later job something to delete. The GUID of a record is its text here, which the
  // checks below rely on.
  await persist(workerPool, { modelPath, semanticDbPath, records: [textRecord("old")] });

  const texts = Array.from({ length: 400 }, (_, index) => `${"word ".repeat(50)}${index}`);
  let isDone = false;
  const records = [...texts, ""].map(textRecord);
  const job = persist(workerPool, { modelPath, semanticDbPath, records, deleteGuids: ["old"] }).finally(
    () => {
      isDone = true;
    },
  );
  const search = createEmbeddingProvider("local-llama", { modelPath: link, workerPool });
  await search.embedQuery("between two records");
  // The job was handed over first, yet the query is answered before its end.
  expect(isDone).toBe(false);

  // Of 401 records the empty one gets no vector and counts as failed, which leaves 400.
  await expect(job).resolves.toMatchObject({ result: { embedded: 400, deleted: 1, failed: 1 } });
  const stored = storedVectors(semanticDbPath);
  expect([...stored.keys()].sort()).toEqual(texts.toSorted());
  expect(l2Norm(stored.get(texts[0]!)!)).toBeCloseTo(1, 5);
});

it("A cancelled job keeps the batches that it has written, and its model", async () => {
  const workerPool = await startWorkerPool();
  const folder = tempFolder();
  const semanticDbPath = join(folder, "semantic.db");
  const modelPath = modelFile(folder, "tiny.gguf");
  const records = Array.from({ length: 2000 }, (_, index) => textRecord(`${"word ".repeat(50)}${index}`));
  const provider = createEmbeddingProvider("local-llama", { modelPath, workerPool });
  await provider.embedQuery("load the model");
  const cancellation = new AbortController();
  // Ten at a time makes 200 batches, which leaves many points at which the job can stop early.
  const task = { modelPath, semanticDbPath, records, deleteGuids: ["a"], batchSize: 10 };
  const job = persist(workerPool, task, cancellation.signal);
  // An error thrown by the query counts like an unmet expectation: waitFor tries again until the
  // first batch shows up or 20 seconds have passed.
  await vi.waitFor(() => expect(storedVectors(semanticDbPath).size).toBeGreaterThan(0), 20_000);
  cancellation.abort();
  const { result } = await job;
  const { embedded, failed, deleted } = result!;
  // Cancelling resolves the job instead of rejecting it, and records that it never got to count as
  // failed, so both numbers add up to 2000.
  expect({ total: embedded + failed, deleted }).toEqual({ total: 2000, deleted: 0 });
  expect(embedded).toBeGreaterThan(0);
  expect(failed).toBeGreaterThan(0);
  expect(storedVectors(semanticDbPath).size).toBe(embedded);
  await expect(provider.embedQuery("still there")).resolves.toHaveLength(768);
});
