import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { rehydrateServiceError } from "../../../core/errors/recovery/rehydrate-service-error.ts";
import {
  createCooperativeCancelSignal,
  requestCooperativeCancel,
} from "../../../core/workers/cooperative-cancel-signal.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";
import { createCollectionTaskData } from "../collection-task-data.ts";
import type { CollectionTask, EmbedRecordsTask } from "../embed-task.ts";
import { refusal, type ServiceRequest, startEmbeddingServices } from "../testing/embedding-services.ts";
import { textRecord } from "../testing/text-record.ts";
import { persistVectors } from "./persist-vectors.ts";
import { runEmbedTask } from "./run-embed-task.ts";

/**
 * The mocks keep the log lines of a run out of the test output; no test asserts on them.
 */
const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
let folder: string;
let keyCount = 0;

beforeEach(() => {
  folder = tempFolder();
  // What a thread knows of a key outlives a task.
  keyCount += 1;
});

// Restores the clock even when the pacing test fails halfway, so that later tests don't wait on
// timers that nobody advances.
afterEach(() => void vi.useRealTimers());

/**
 * By default each record is a batch of its own, so one text means one request and a refusal hits
 * exactly one record. `more` is spread last and replaces defaults even with `undefined`, which is
 * how a test takes `semanticDbPath` away.
 */
function task(ids: readonly string[], more: Partial<EmbedRecordsTask> = {}): EmbedRecordsTask {
  return {
    records: ids.map(textRecord),
    provider: "openai",
    apiKey: `key ${keyCount}`,
    model: "small",
    dimensions: 768,
    batchSize: 1,
    modelKey: "openai:small",
    semanticDbPath: join(folder, "semantic.db"),
    ...more,
  };
}

/**
 * Opens its own connection after the task has closed its one, so it sees only what was really
 * written to disk. The result maps each id to the first component of its vector, which is the
 * length of the embedded text.
 */
function readStore() {
  const client = new WorkerSemanticDbClient(join(folder, "semantic.db"));
  client.connect();
  try {
    // The inner join leaves out items without a vector of 768 dimensions. The order matters to the
    // tests that compare `Object.keys` with an array.
    const vectors = client.connection.all<{ id: string; start: number }>(
      `SELECT canonical_guid AS id, json_extract(vec_to_json(embedding), '$[0]') AS start
       FROM semantic_items JOIN sem_vec_text_768 ON item_id = id ORDER BY canonical_guid`,
    );
    return {
      vectors: Object.fromEntries(vectors.map(({ id, start }) => [id, start])),
      modelKey: client.getCollectionInfo("blocks.text.768")?.model_key,
    };
  } finally {
    client.close();
  }
}

/**
 * A probe is the request that tries a key before any text of a record is sent. It is known by its
 * text, so no record here may say "test" first in a batch.
 */
const isProbe = ({ texts }: ServiceRequest) => texts[0] === "test";

describe("A task of records", () => {
  // The second task shares the key of the first, deletes one known and one unknown id, and adds a
  // third text. Only the vector that existed counts as deleted.
  it("writes a vector for each and names its model, so that searches ask the same", async () => {
    await using services = await startEmbeddingServices();
    await expect(runEmbedTask(task(["a", "bb"], { batchSize: 2 }), logger)).resolves.toMatchObject({
      embedded: 2,
      deleted: 0,
      failed: 0,
    });
    expect(readStore()).toEqual({ vectors: { a: 1, bb: 2 }, modelKey: "openai:small" });

    const update = task(["ccc"], { deleteGuids: ["a", "unknown"] });
    await expect(runEmbedTask(update, logger)).resolves.toMatchObject({ embedded: 1, deleted: 1 });
    expect(readStore().vectors).toEqual({ bb: 2, ccc: 3 });
    // Two tasks, one probe: the second task relies on what the first found out about the key.
    expect(services.requests.filter(isProbe)).toHaveLength(1);
    // A thread that sleeps would take a connection for open that the service has ended.
    expect(new Set(services.requests.map(({ headers }) => headers.connection))).toEqual(new Set(["close"]));
  });

  // A record that only changed its name should take over the stored vector instead of being sent
  // again. The provider "sqlite-vec" isn't "lancedb", so that case falls through to
  // `semanticDbPath`.
  it.each(["sqlite-vec", "lancedb"] as const)(
    "keeps vectors of texts with another name in %s",
    async (provider) => {
      await using services = await startEmbeddingServices();
      const store = { rootPath: folder, collectionName: "blocks", vaultId: "v", datastoreId: "d" };
      const more = { batchSize: 9, vectorStore: { ...store, provider } };
      await runEmbedTask(task(["a", "bb", "ccc"], more), logger);
      // Empties the list, so that the assertion below sees the requests of the renaming task
      // alone.
      services.requests.length = 0;
      // Builds a record with the identity of `to` that points back to the item of `from`. Without
      // a third argument it also keeps the text of `from`, so the earlier vector still fits.
      const rename = (from: string, to: string, contentText = from) => ({
        ...textRecord(to),
        contentText,
        earlierItemGuid: textRecord(from).itemGuid,
      });
      // Each takes the place of the next.
      const records = [rename("a", "bb"), rename("bb", "ccc"), rename("ccc", "d", "edited")];
      // The chain moves "a" to "bb", "bb" to "ccc" and "ccc" to "d". Only "d" has a new text,
      // hence one embedded record.
      await expect(runEmbedTask({ ...task([], more), records }, logger)).resolves.toMatchObject({
        embedded: 1,
      });
      expect(services.requests.flatMap(({ texts }) => texts)).toEqual(["edited"]);
      // The same records again find their vectors in place, so nothing is left to embed.
      await expect(runEmbedTask({ ...task([], more), records }, logger)).resolves.toMatchObject({
        embedded: 0,
      });
      // The numbers prove the order of reading and writing: "bb" has the 1 of "a", while "ccc" has
      // the 2 that "bb" held before. Had "bb" been overwritten before it was read, "ccc" would be
      // 1 as well. "edited" has six letters. `readStore` knows only the SQLite file, so LanceDB is
      // left out.
      if (provider === "sqlite-vec") expect(readStore().vectors).toEqual({ a: 1, bb: 1, ccc: 2, d: 6 });
    },
  );

  // "aaaa" would start with 4; divided by its length of 4 it starts with 1. The vectors of the
  // other provider stay as they came, as the 2 and 3 in the first test show.
  it("brings Gemini's vectors to length 1", async () => {
    await using _ = await startEmbeddingServices();
    await runEmbedTask(task(["aaaa"], { provider: "gemini", modelKey: "gemini:small" }), logger);
    expect(readStore()).toEqual({ vectors: { aaaa: 1 }, modelKey: "gemini:small" });
  });

  // In all three cases the probe is what gets refused. A fault of the service is reported like a
  // spent quota, with a minute to wait, since both may pass, while a refused key is an error of
  // its own.
  it.each([
    ["a refused key", refusal(401, "Wrong key"), { name: "AuthenticationError", reason: "invalid" }],
    ["a spent quota", refusal(429, "Quota"), { name: "RateLimitError", retryAfterMs: 60_000 }],
    ["a fault of the service", refusal(500, "Fault"), { name: "RateLimitError", retryAfterMs: 60_000 }],
  ])("ends before its first text at %s, but deletes", async (_case, answer, serializedError) => {
    // Refuses only probes whose key ends in "bad"; `undefined` lets the service give its usual
    // answer.
    await using services = await startEmbeddingServices((request) =>
      isProbe(request) && request.headers.authorization?.endsWith("bad") ? answer : undefined,
    );
    await runEmbedTask(task(["a"]), logger);
    // The key differs from that of the first task, so it is probed anew and the refusal takes
    // effect. The deletion of "a" has to happen although the task then ends with an error.
    const failing = task(["b"], { apiKey: `${keyCount} bad`, deleteGuids: ["a"] });
    await expect(runEmbedTask(failing, logger)).resolves.toMatchObject({ serializedError });
    expect(services.requests.flatMap(({ texts }) => texts)).not.toContain("b");
    expect(readStore().vectors).toEqual({});
  });

  // The status is 429, but waiting wouldn't help, as the request asks for 50000 where 40000 is the
  // limit. The error must therefore not pass for a rate limit, and the task ends before "c".
  it("goes no further where a request is larger than the account may send", async () => {
    const tooLarge = refusal(
      429,
      "Request too large. Limit 40000, Requested 50000. The input must be reduced.",
    );
    await using services = await startEmbeddingServices(({ texts }) =>
      texts[0] === "b" ? tooLarge : undefined,
    );
    const { serializedError } = await runEmbedTask(task(["a", "b", "c"]), logger);
    // The flags are checked after rehydration, because the result carries the error in serialized
    // form.
    expect(rehydrateServiceError(serializedError!)).toMatchObject({ isTooLarge: true, isRateLimited: false });
    expect(services.requests.flatMap(({ texts }) => texts)).not.toContain("c");
  });

  // A failure followed by a success counts against its own batch only. With "bad" at the end
  // nothing shows that the service still works, so the task answers the error, though "d" has been
  // stored by then.
  it("passes over a batch that fails, unless it is the last", async () => {
    await using services = await startEmbeddingServices(({ texts }) =>
      texts[0] === "bad" ? refusal(400, "Refused") : undefined,
    );
    await expect(runEmbedTask(task(["a", "bad", "c"]), logger)).resolves.toMatchObject({
      embedded: 2,
      failed: 1,
    });
    await expect(runEmbedTask(task(["d", "bad"]), logger)).resolves.toMatchObject({
      serializedError: { name: "NetworkError", message: "Refused" },
    });
    expect(Object.keys(readStore().vectors)).toEqual(["a", "c", "d"]);
    // Two tasks that go well share one probe; here, after a failed batch, the same key is probed a
    // second time.
    expect(services.requests.filter(isProbe)).toHaveLength(2);
  });

  // Two records say "same", so their text goes out once and its vector is written twice. `sent`
  // counts distinct texts without the probe, `embedded` and `failed` count records.
  it("sends a text once for all that say it, and embeds none of them when it fails", async () => {
    let isRefused = true;
    await using services = await startEmbeddingServices(({ texts }) =>
      isRefused && texts[0] === "same" ? refusal(400, "Refused") : undefined,
    );
    const say = (id: string, contentText = id) => ({ ...textRecord(id), contentText });
    const records = [say("message", "same"), say("paragraph", "same"), say("other")];
    // Two texts were sent, "same" and "other". The refusal of the first fails both records that
    // share it.
    const failing = { embedded: 1, failed: 2, sent: 2, unsent: 0 };
    await expect(runEmbedTask({ ...task([]), records }, logger)).resolves.toMatchObject(failing);
    expect(readStore().vectors).toEqual({ other: 5 });

    isRefused = false;
    services.requests.length = 0;
    // "other" is up to date from the first run, so only "same" is sent, and it serves two records.
    const complete = { embedded: 2, failed: 0, sent: 1, unsent: 0 };
    await expect(runEmbedTask({ ...task([]), records }, logger)).resolves.toMatchObject(complete);
    expect(readStore().vectors).toEqual({ message: 4, other: 5, paragraph: 4 });
    expect(services.requests.map(({ texts }) => texts)).toEqual([["test"], ["same"]]);
  });

  // One vector for two texts leaves open which text it belongs to, so the whole batch is dropped
  // and nothing is stored. The probe is answered as usual, or the task would end before reaching
  // the batch.
  it("never gives a text the vector of another", async () => {
    await using _ = await startEmbeddingServices((request) =>
      isProbe(request) ? undefined : { body: { data: [{ index: 0, embedding: Array(768).fill(1) }] } },
    );
    await expect(runEmbedTask(task(["a", "b"], { batchSize: 2 }), logger)).resolves.toMatchObject({
      serializedError: { message: "The embedding service answered 1 vectors for 2 texts" },
    });
    expect(readStore().vectors).toEqual({});
  });

  it("keeps the pace that Gemini allows, beyond its own end", async () => {
    await using services = await startEmbeddingServices();
    // Only these three are faked. Everything else stays real, so the requests to the local service
    // can still finish while the clock stands.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
    const gemini = { provider: "gemini", modelKey: "gemini:small" };
    await runEmbedTask(task(["a", "b", "c"], gemini), logger);
    // Not awaited yet, since the task hangs until the clock is moved. The first task got through
    // its three texts without that, so the wait comes from what it left behind for its successor.
    const next = runEmbedTask(task(["d"], gemini), logger);
    await vi.advanceTimersByTimeAsync(5500);
    expect(services.requests.flatMap(({ texts }) => texts)).toEqual(["test", "a", "b", "c"]);
    // After 5500 ms "d" was still held back; at 6100 ms in all it has gone out.
    await vi.advanceTimersByTimeAsync(600);
    await expect(next).resolves.toMatchObject({ embedded: 1 });
  });

  // With a limit of 2, the third text is counted as `unsent` and not as `failed`, so a caller can
  // tell postponed work from refused work.
  it("sends no more texts than it may, and puts off the rest while the service is away", async () => {
    const limited = { provider: "gemini", modelKey: "gemini:small", batchSize: 100, textLimit: 2 };
    let isAway = false;
    await using services = await startEmbeddingServices(({ texts }) =>
      isAway || texts.includes("bad") ? refusal(503, "Overloaded") : undefined,
    );
    const outcome = await runEmbedTask(task(["a", "b", "c"], limited), logger);
    expect(outcome).toMatchObject({ embedded: 2, failed: 0, unsent: 1 });
    // No probe shows up here, unlike in the tasks without a `textLimit`.
    expect(services.requests.map(({ texts }) => texts)).toEqual([["a", "b"]]);
    // The text alone is refused, other requests would still pass, so the 503 is reported as it is.
    await expect(runEmbedTask(task(["bad"], limited), logger)).resolves.toMatchObject({
      serializedError: { name: "HttpError", message: "HTTP 503: Overloaded" },
    });
    // From here on every request is refused, whatever its text. The same status now comes out as a
    // rate limit with a minute to wait, because the service as a whole is away.
    isAway = true;
    await expect(runEmbedTask(task(["c"], limited), logger)).resolves.toMatchObject({
      serializedError: { name: "RateLimitError", retryAfterMs: 60_000 },
    });
  });

  // The cancellation is requested while the service handles "b", whose answer asks for a wait of
  // 600 seconds. The task must reject at once instead of sitting out that time, and it keeps the
  // vector of "a".
  it("stops when it is cancelled, whatever it waits for", async () => {
    const cancelSignal = createCooperativeCancelSignal();
    await using services = await startEmbeddingServices(({ texts }) => {
      if (texts[0] !== "b") return undefined;
      requestCooperativeCancel(cancelSignal);
      return refusal(429, "Later", { "retry-after": "600" });
    });
    await expect(runEmbedTask(task(["a", "b", "c"], { cancelSignal }), logger)).rejects.toThrow("aborted");
    // The three are the probe, "a" and "b".
    expect(services.requests).toHaveLength(3);
    expect(Object.keys(readStore().vectors)).toEqual(["a"]);
  });

  // Faults of the task itself come back as a result too and don't reject. The second message comes
  // from `openDestination`, before any request.
  it.each<[Partial<EmbedRecordsTask>, string]>([
    [
      { provider: "local-llama" },
      "embedWorker only handles cloud providers; received provider='local-llama' — routing bug",
    ],
    [{ semanticDbPath: undefined }, "Missing semanticDbPath for sqlite-vec embedding task"],
  ])("says what is wrong with it: %o", async (fault, message) => {
    await expect(runEmbedTask(task(["a"], fault), logger)).resolves.toMatchObject({
      serializedError: { name: "NetworkError", message },
    });
  });
});

// Takes one collection through its whole life in a fixed order; each step relies on the state that
// the one before has left.
it("A LanceDB collection is written, searched, described, compacted and emptied", async () => {
  await using _ = await startEmbeddingServices();
  const vaultId = "0b8f2a52-6a5e-4d38-9d0e-3f7d1f9f2c11";
  const collectionName = `v-${vaultId}-blocks`;
  const rootPath = join(folder, "lancedb");
  const operate = (operation: CollectionTask) =>
    runEmbedTask(createCollectionTaskData(rootPath, vaultId, collectionName, operation), logger);
  // Equals the vector of "a" in every component, which is why the best match scores 1.
  const query = { queryEmbedding: [1, ...Array<number>(767).fill(0)], queryNResults: 1 };
  // Before the first write there is no collection. A query then answers without `queryOk` and a
  // description is `null`; neither is an error.
  await expect(operate(query)).resolves.not.toHaveProperty("queryOk");
  await expect(operate({ readCollection: true })).resolves.toMatchObject({ collection: null });

  const vectorStore = {
    provider: "lancedb",
    rootPath,
    collectionName,
    vaultId,
    datastoreId: "notes",
  } as const;
  // Without `semanticDbPath` the task still works, since a LanceDB target doesn't need that file.
  const records = task(["a", "bb", "ccc"], { vectorStore, semanticDbPath: undefined });
  await expect(runEmbedTask(records, logger)).resolves.toMatchObject({ embedded: 3, failed: 0 });
  await expect(operate(query)).resolves.toMatchObject({ queryOk: true, queryResults: [{ score: 1 }] });
  await expect(operate({ readCollection: true })).resolves.toMatchObject({
    collection: { count: 3, metadata: { embeddingModel: "openai:small", embeddingDimension: 768 } },
  });
  await expect(operate({ optimizeCollection: true })).resolves.toMatchObject({ optimizeOk: true });
  await expect(operate({ deleteGuids: ["bb"] })).resolves.toMatchObject({ deleted: 1 });
  await expect(operate({ listDatastoreIds: true })).resolves.toMatchObject({ datastoreIds: ["notes"] });
  // Three were written and "bb" has been deleted, so two are left for the datastore.
  await expect(operate({ deleteDatastoreId: "notes" })).resolves.toMatchObject({
    datastorePredicateSupported: true,
    deleted: 2,
  });
  await expect(operate({ dropCollection: true })).resolves.toMatchObject({ collectionDropped: true });
  // Dropping what is already gone answers `false` and doesn't fail.
  await expect(operate({ dropCollection: true })).resolves.toMatchObject({ collectionDropped: false });
});

// `persistVectors` answers synchronously and never lets a store that can't be opened throw here.
// The second call is given a folder where a database file is needed, so both records count as
// failed.
it("Vectors that were made elsewhere are written, or all counted as failed", () => {
  const records = ["a", "b"].map((text) => ({ ...textRecord(text), embedding: Array<number>(768).fill(1) }));
  const semanticDbPath = join(folder, "semantic.db");
  const written = { upsertedCount: 2, failedCount: 0, totalRecords: 2 };
  expect(persistVectors("t1", { semanticDbPath, records }, logger)).toEqual(written);
  expect(Object.keys(readStore().vectors)).toEqual(["a", "b"]);
  const lost = { upsertedCount: 0, failedCount: 2, totalRecords: 2 };
  expect(persistVectors("t2", { semanticDbPath: folder, records }, logger)).toEqual(lost);
});
