import { dirname, join } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { writeEmbeddingModel } from "../../../../../tests/support/tiny-models/write-embedding-model.ts";
import { RetryHandler } from "../../../core/errors/retry-handler.ts";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { addRow } from "../../../database/testing/add-row.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { LanceDBProvider } from "../../vectors/lancedb/lance-db-provider.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import { createVectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";
import { l2Norm } from "../providers/l2-normalize.ts";
import { refusal, startEmbeddingServices } from "../testing/embedding-services.ts";
import { startWorkerPool } from "../testing/start-worker-pool.ts";
import { textRecord } from "../testing/text-record.ts";
import { parseEmbeddingModelKey } from "./embedding-model-key.ts";
import { queryVectorsViaWorker } from "./lance-db-worker-tasks.ts";
import { QueryEmbeddingService, type QueryEmbeddingServices } from "./query-embedding-service.ts";
import { SecureStorageLockedError } from "./secure-storage-locked-error.ts";

const VAULT = "vault-0b8f2a52-6a5e-4d38-9d0e-3f7d1f9f2c11";
/**
 * The name under which the service looks for the vault's blocks in LanceDB; the search helper and
 * the expected messages below depend on it.
 */
const COLLECTION = "v-0b8f2a52-6a5e-4d38-9d0e-3f7d1f9f2c11-blocks";

// A replaced clock would otherwise stay in place for the tests that follow.
afterEach(() => void vi.useRealTimers());

/**
 * A database can be passed in so that the LanceDB tests share one between the service, the
 * provider and the vault's tables.
 */
function start(more: Partial<QueryEmbeddingServices> = {}, database = tempInfrastructure({}, VAULT)) {
  const { connectionManager, migrationManager } = database;
  // Has to be the file that the service derives from the vault's id, or it would not see what
  // index writes.
  const semanticDbPath = connectionManager.getDatabasePath(`${VAULT}-semantic.db`);
  const secrets = new Map([["api-token:openai", "first key"]]);
  // One retry after about a millisecond lets a busy answer be tested without a long wait. The
  // overrides are spread last and so replace these defaults, even with undefined.
  const service = new QueryEmbeddingService({
    connectionManager,
    migrationManager,
    retryHandler: new RetryHandler({ maxRetries: 1, baseDelayMs: 1 }),
    secretStore: { retrieveSecret: (scope) => secrets.get(scope) ?? null },
    isCloudSecretAccessReady: () => true,
    ...more,
  });
  /** As an embedding job would. */
  const index = (texts: readonly string[], modelKey: string) => {
    const client = new WorkerSemanticDbClient(semanticDbPath);
    client.connect();
    // Gives 768 numbers: the length of the text, a 1 and 766 zeros. The longer the text, the
    // closer the vector turns to the first axis: "bread" gives [5, 1, 0, …], 250 letters give
    // [250, 1, 0, …].
    const embed = (text: string) => [text.length, 1, ...Array<number>(766).fill(0)];
    client.batchUpsert(
      texts.map((text) => ({ ...textRecord(text), embedding: embed(text) })),
      modelKey,
    );
    // Sets the key on each collection row, whether the upsert has just made the row or found it
    // there, as in the second call of the first test.
    client.raw.prepare("UPDATE semantic_collections SET model_key = ?").run(modelKey);
    client.close();
  };
  return { service, secrets, index, folder: dirname(semanticDbPath) };
}

describe("A search", () => {
  it("is embedded with the model of the vault, which is looked up once a minute", async () => {
    await using services = await startEmbeddingServices();
    const { service, secrets, index } = start();
    secrets.set("api-token:gemini", JSON.stringify({ apiKey: "gemini key" }));
    // "default" is a placeholder, so the service reads it as the default Gemini key that is
    // expected below.
    index(["bread"], "default");
    const { embedding, modelKey } = await service.embedQuery(VAULT, "bread");
    expect([l2Norm(embedding), modelKey]).toEqual([1, "gemini:gemini-embedding-001"]);
    expect(services.requests[0]!.headers["x-goog-api-key"]).toBe("gemini key");

    // The vault now names another model, but the info read a moment ago is less than a minute old,
    // so the next search still answers with the Gemini key.
    index(["bread"], "openai:small");
    await expect(service.embedQuery(VAULT, "a")).resolves.toMatchObject({ modelKey });
    // One millisecond past the cache's lifetime. Only Date is replaced: real timers keep running
    // for requests and retries.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_001 });
    // A vector scaled to length one could not hold a 5, so this also shows that the OpenAI vector
    // is returned as it came.
    await expect(service.embedQuery(VAULT, "bread")).resolves.toMatchObject({
      embedding: expect.objectContaining({ 0: 5, length: 768 }),
      modelKey: "openai:small",
      dimensions: 768,
    });
  });

  it("stays on this machine as long as nothing was embedded", async () => {
    await using services = await startEmbeddingServices();
    const { service, secrets } = start();
    // With a key in place, only the lack of vectors can hold the request back.
    secrets.set("api-token:gemini", "gemini key");
    await expect(service.embedQuery(VAULT, "a")).rejects.toThrow("No collection 'blocks.text.768' found");
    expect(services.requests).toEqual([]);
  });

  it("uses a key as soon as it was corrected, and asks again when the service is busy", async () => {
    await using services = await startEmbeddingServices(({ headers }, position) => {
      if (headers.authorization === "Bearer first key") return refusal(401, "Wrong key");
      // With positions counted from 0, the wrong key takes request 0, the corrected key is told
      // "Busy" at 1 and its retry succeeds at 2. That makes the three requests expected below.
      return position === 1 ? refusal(503, "Busy") : undefined;
    });
    const { service, secrets, index } = start();
    index(["bread"], "openai:small");
    await expect(service.embedQuery(VAULT, "a")).rejects.toThrow("Wrong key");
    // The secret is a JSON string this time, quotes included, where the first one was plain text.
    // The collection info is still cached, but the other key leads to a new provider.
    secrets.set("api-token:openai", JSON.stringify("second key"));
    await expect(service.embedQuery(VAULT, "a")).resolves.toMatchObject({ modelKey: "openai:small" });
    expect(services.requests).toHaveLength(3);
  });

  // Each row breaks one condition of an otherwise working setup and names the error that must come
  // of it.
  it.each<[string, Partial<QueryEmbeddingServices>, string | typeof SecureStorageLockedError]>([
    ["a locked keyring", { isCloudSecretAccessReady: () => false }, SecureStorageLockedError],
    [
      "a missing key",
      { secretStore: { retrieveSecret: () => null } },
      "API key not configured for provider 'openai'",
    ],
    ["a change of mind", { isWanted: async () => false }, "not to go to 'openai'"],
    ["a missing store", { secretStore: undefined }, "SecretStore not available for provider 'openai'"],
  ])("tells %s from other obstacles", async (_case, services, failure) => {
    // An announcement says that a text goes out, so it must not come before consent and key are
    // settled.
    const announceSending = vi.fn();
    const { service, index } = start({ ...services, announceSending });
    index(["bread"], "openai:small");
    await expect(service.embedQuery(VAULT, "a")).rejects.toThrow(failure);
    expect(announceSending).not.toHaveBeenCalled();
  });

  it("uses the key of an open keyring without a click", async () => {
    await using services = await startEmbeddingServices();
    // The keyring is closed until openSilently has run. Without that step the search would fail
    // like the locked keyring in the table above.
    let isReady = false;
    const { service, index } = start({
      isCloudSecretAccessReady: () => isReady,
      openSilently: async () => {
        isReady = true;
      },
    });
    index(["bread"], "openai:small");
    await service.embedQuery(VAULT, "a");
    expect(services.requests).toHaveLength(1);
  });

  it("goes to a model on this machine without a look at the keyring", async () => {
    // Read anew at each search through the function below, so the test can switch files while the
    // service lives on.
    let modelPath: string | undefined;
    const { service, index, folder } = start({
      workerPool: await startWorkerPool(),
      // Would stop a search that goes to a cloud service; here it must make no difference.
      isCloudSecretAccessReady: () => false,
      resolveLocalLlamaModelPath: () => modelPath,
    });
    index(["bread"], "local-llama:tiny.gguf");
    const missing = "LOCAL_LLAMA_NO_MODEL: model path not configured for vault using 'local-llama:tiny.gguf'";
    await expect(service.embedQuery(VAULT, "a")).rejects.toThrow(missing);
    modelPath = join(folder, "tiny.gguf");
    writeEmbeddingModel(modelPath);
    const { embedding } = await service.embedQuery(VAULT, "bread");
    expect(l2Norm(embedding)).toBeCloseTo(1, 5);

    // This file exists too, but its name is not the one in the vault's model key, so it is refused
    // before it is used.
    modelPath = join(folder, "next.gguf");
    writeEmbeddingModel(modelPath);
    await expect(service.embedQuery(VAULT, "bread")).rejects.toThrow(missing);

    // The same file name in another folder passes the name check, and the changed path leads to a
    // new provider. Its 384 numbers are noticed only once the query is embedded.
    modelPath = join(tempFolder(), "tiny.gguf");
    writeEmbeddingModel(modelPath, { dimensions: 384 });
    const mismatch = `The query has 384 dimensions, but vault '${VAULT}' has 768`;
    await expect(service.embedQuery(VAULT, "bread")).rejects.toThrow(mismatch);
  });
});

describe("With LanceDB", () => {
  async function startWithLance() {
    const database = tempInfrastructure({}, VAULT);
    const { connectionManager } = database;
    // Opens the same folder that the worker tasks derive from the connection manager, so that the
    // test can look at what the service has filled.
    const provider = new LanceDBProvider({ rootPath: resolveLanceDbRootPath(connectionManager, VAULT) });
    const vectorInfra = createVectorInfrastructure({ provider, eventBus: new CentralEventBus() });
    // The service calls assertAvailable before it reads a collection, so this has to come first.
    vectorInfra.markReady();
    const workerPool = await startWorkerPool();
    const vault = connectionManager.getConnection(`${VAULT}.db`);
    createVaultTables(vault);
    const search = (embedding: readonly number[]) =>
      queryVectorsViaWorker({ workerPool, connectionManager }, VAULT, COLLECTION, { embedding, nResults: 9 });
    return { ...start({ workerPool, vectorInfra }, database), vault, provider, search };
  }

  it("a vault that was embedded before stays searchable, without what was deleted since", async () => {
    await using _ = await startEmbeddingServices();
    const { service, index, vault, provider, search } = await startWithLance();
    addRow(vault, "datasource", { _id: 1 });
    addRow(vault, "datastore", { _id: 1, guid: "notes", datasource: 1 });
    const texts = Array.from({ length: 250 }, (_, position) => "x".repeat(position + 1));
    // The block's source_uid equals its text, which is also the blockId expected of the best hit.
    for (const [position, source_uid] of texts.entries()) {
      addRow(vault, "block", { _id: position + 1, source_uid, datastore: 1 });
    }
    // "gone" gets a vector but no block row. Of the 251 indexed texts, 250 are therefore expected
    // in LanceDB.
    index([...texts, "gone"], "openai:small");

    // LanceDB has no collection yet, so this search sets off the copying from the semantic
    // database before it is embedded.
    const { embedding, modelKey } = await service.embedQuery(VAULT, "x");
    expect(modelKey).toBe("openai:small");
    const found = await search(embedding);
    expect(found).toHaveLength(9);
    expect(found[0]!.metadata.blockId).toBe(texts.at(-1));
    await expect(provider.getCollection(COLLECTION)).resolves.toMatchObject({ count: 250 });
    await expect(provider.listDatastoreIds(COLLECTION)).resolves.toEqual(["notes"]);
    await provider.disconnect();
  });

  it("a vault without vectors can't be searched by meaning", async () => {
    const { service, index, search, provider } = await startWithLance();
    // With no texts there is nothing to copy, so the second read finds no collection either and
    // the search ends there.
    index([], "openai:small");
    const missing = `No vector collection '${COLLECTION}' found for vault '${VAULT}'`;
    await expect(service.embedQuery(VAULT, "x")).rejects.toThrow(missing);
    // Querying a missing collection is an error and does not pass for a search without hits.
    await expect(search([1])).rejects.toThrow(`Worker vector query failed for '${COLLECTION}'`);
    await provider.disconnect();
  });
});

// Only the first colon separates: "local:some:model" gives the alias "local", read as
// "local-llama", and the model "some:model".
it.each([
  ["openai:text-embedding-3-small", { provider: "openai", model: "text-embedding-3-small" }],
  ["local:some:model", { provider: "local-llama", model: "some:model" }],
])("The model key %s is understood", (key, parsed) => {
  expect(parseEmbeddingModelKey(key)).toEqual(parsed);
});

// In turn: nothing before the colon, nothing after it, no colon at all, and a provider that is not
// known. A string given to toThrow needs to match only part of the message.
it.each([
  [":small", "Invalid model key format: ':small'."],
  ["openai:", "Invalid model key format: 'openai:'."],
  ["openai", "Invalid model key format: 'openai'."],
  ["cohere:small", "Unknown embedding provider: 'cohere'. Valid providers: gemini, openai, local-llama"],
])("The model key %s is refused", (key, message) => {
  expect(() => parseEmbeddingModelKey(key)).toThrow(message);
});
