import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { WorkerPayloadFactory } from "../../../core/workers/worker-payload-factory.ts";
import type { WorkerPoolSubsystem } from "../../../core/workers/worker-pool-subsystem.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { VaultWorker } from "../../../database/worker/vault-worker.ts";
import { createVectorProvider } from "../../vectors/create-vector-provider.ts";
import { resolveLanceDbRootPath } from "../../vectors/resolve-lance-db-root-path.ts";
import {
  createVectorInfrastructure,
  type VectorInfrastructure,
} from "../../vectors/vector-infrastructure.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import { clearBlockVectors, clearSemanticBlockVectors } from "./clear-block-vectors.ts";
import { BLOCK_GUID_PAGE_ROWS, DatastoreVectors } from "./datastore-vectors.ts";
import { LanceWorkers } from "./testing/lance-workers.ts";
import type { StoredVector } from "./testing/vector-workers.ts";

const VAULT = "vault-550e8400-e29b-41d4-a716-446655440000";
const MAIL = { id: 1, guid: "mail" };
const NOTES = { id: 2, guid: "notes" };

let dbInfra: DatabaseInfrastructure;
let vault: QueryConnection;
let lanceDb: VectorInfrastructure;
let workers: LanceWorkers;

beforeEach(() => {
  dbInfra = tempInfrastructure({}, VAULT);
  vault = dbInfra.connectionManager.getConnection(`${VAULT}.db`);
  createVaultTables(vault);
  const { connectionManager } = dbInfra;
  const provider = createVectorProvider({ kind: "lancedb", connectionManager });
  lanceDb = createVectorInfrastructure({ provider, eventBus: new CentralEventBus() });
  lanceDb.markReady();
  workers = new LanceWorkers(
    resolveLanceDbRootPath(connectionManager, VAULT),
    lanceDb.collectionManager.resolve(VAULT, "blocks"),
  );
  const datasource = addRow(vault, "datasource", {});
  for (const { id, guid } of [MAIL, NOTES]) addRow(vault, "datastore", { _id: id, guid, datasource });
});

/** Two datastores of this many blocks each. Gives what their vectors are. */
function addBlocks(count: number): StoredVector[] {
  return vault.transaction(() =>
    Array.from({ length: count }, (_, index) =>
      [MAIL, NOTES].map(({ id, guid }) => {
        const blockId = `${guid}-${index}`;
        addRow(vault, "block", { datastore: id, source_uid: blockId });
        return { blockId, datastoreId: guid };
      }),
    ).flat(),
  );
}

function datastoreVectors(vectorInfra?: VectorInfrastructure, pool?: LanceWorkers) {
  const services = {
    logger: OTelLoggerFactory.getLogger("test"),
    dbInfra,
    vectorInfra,
    contextService: { getActiveUserContext: async () => userContext(VAULT) },
  } as unknown as DatastoreServices;
  const worker = new VaultWorker(services);
  vi.spyOn(worker, "resolveWorkerPool").mockReturnValue(pool as unknown as WorkerPoolSubsystem);
  const countDeletions = vi.fn(async () => {});
  return { vectors: new DatastoreVectors(services, worker, countDeletions), countDeletions };
}

it("removes a datastore's vectors at once, and counts them for the next compaction", async () => {
  await workers.store(addBlocks(3));
  const { vectors, countDeletions } = datastoreVectors(lanceDb, workers);
  await vectors.cleanupEmbeddingsForDeletedBlocks(VAULT, MAIL.guid, MAIL.id, 3);
  expect(await workers.listBlocks()).toEqual(["notes-0", "notes-1", "notes-2"]);
  expect(countDeletions.mock.calls).toEqual([[VAULT, 3]]);
});

it("removes the vectors of derived texts wherever they lie", async () => {
  await workers.store([...addBlocks(2), { blockId: "mail-0", datastoreId: NOTES.guid }]);
  await datastoreVectors(lanceDb, workers).vectors.cleanupEmbeddingsOfTexts(VAULT, ["mail-0"]);
  expect(await workers.listBlocks()).toEqual(["mail-1", "notes-0", "notes-1"]);
});

it("goes by the blocks where vectors don't name their datastore", async () => {
  const blockCount = 2 * BLOCK_GUID_PAGE_ROWS;
  await workers.storeAsBefore(addBlocks(blockCount));
  const { vectors } = datastoreVectors(lanceDb, workers);
  await vectors.cleanupEmbeddingsForDeletedBlocks(VAULT, MAIL.guid, MAIL.id, blockCount);
  const rest = await workers.listBlocks();
  expect(rest).toHaveLength(blockCount);
  expect(rest.every((blockId) => blockId.startsWith("notes"))).toBe(true);
});

it("lets a deletion go on when vectors can't be removed", async () => {
  await workers.store(addBlocks(2));
  workers.isBroken = true;
  const { vectors, countDeletions } = datastoreVectors(lanceDb, workers);
  await vectors.cleanupEmbeddingsForDeletedBlocks(VAULT, MAIL.guid, MAIL.id, 2);
  const cleanUpWithoutWorkers = () =>
    datastoreVectors(lanceDb).vectors.cleanupEmbeddingsForDeletedBlocks(VAULT, MAIL.guid, MAIL.id, 2);
  await cleanUpWithoutWorkers();
  lanceDb.shutdown();
  await cleanUpWithoutWorkers();
  expect(countDeletions).not.toHaveBeenCalled();
});

it("finds the vectors of datastores that are gone, and never takes a failure for their absence", async () => {
  const { vectors } = datastoreVectors(lanceDb, workers);
  expect(await vectors.enumerateVectorDatastoreIds(VAULT)).toEqual([]);
  const blocks = addBlocks(2);
  await workers.store(blocks);
  expect((await vectors.enumerateVectorDatastoreIds(VAULT))?.toSorted()).toEqual(["mail", "notes"]);
  expect(await vectors.deleteDatastoreVectorsByPredicate(VAULT, "mail")).toBe(2);
  expect(await vectors.enumerateVectorDatastoreIds(VAULT)).toEqual(["notes"]);

  await workers.storeAsBefore(blocks);
  expect(await vectors.enumerateVectorDatastoreIds(VAULT)).toBeNull();
  await expect(vectors.deleteDatastoreVectorsByPredicate(VAULT, "notes")).rejects.toThrow("unsupported");

  workers.isBroken = true;
  await expect(vectors.enumerateVectorDatastoreIds(VAULT)).rejects.toThrow(`failed for vault ${VAULT}`);
  expect(await datastoreVectors().vectors.enumerateVectorDatastoreIds(VAULT)).toBeNull();
});

/** Gives what is left of the vault's embedded texts, with the number of their vectors. */
async function embedInSemanticDatabase(texts: readonly StoredVector[]) {
  const database = `${VAULT}-semantic.db`;
  expect(await dbInfra.migrationManager.migrate(database, "semantic")).toMatchObject({ success: true });
  const semantic = dbInfra.connectionManager.getConnection(database);
  const vector = Buffer.from(new Float32Array(768).fill(0.5).buffer);
  for (const { blockId } of texts) {
    const id = addRow(semantic, "semantic_items", {
      canonical_guid: blockId,
      collection_key: "blocks.text.768",
      embedding_state: "ready",
    });
    semantic.run("INSERT INTO sem_vec_text_768 (item_id, embedding) VALUES (?, ?)", BigInt(id), vector);
  }
  return () => ({
    items: semantic
      .all<{ item: string }>("SELECT canonical_guid || ' ' || embedding_state AS item FROM semantic_items")
      .map(({ item }) => item),
    vectors: semantic.all("SELECT item_id FROM sem_vec_text_768").length,
  });
}

it("takes embedded texts out of searches at once, and deletes them soon after", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const readRest = await embedInSemanticDatabase(addBlocks(2));
  await datastoreVectors().vectors.cleanupEmbeddingsForDeletedBlocks(VAULT, MAIL.guid, MAIL.id, 2);
  expect(readRest()).toEqual({
    items: ["mail-0 stale", "notes-0 ready", "mail-1 stale", "notes-1 ready"],
    vectors: 4,
  });
  await vi.advanceTimersByTimeAsync(5_000);
  expect(readRest()).toEqual({ items: ["notes-0 ready", "notes-1 ready"], vectors: 2 });
});

it("has nothing to do in a vault without embedded texts", async () => {
  addBlocks(1);
  const { vectors } = datastoreVectors();
  await expect(vectors.cleanupSemanticDbEmbeddings(VAULT, MAIL.guid, ["mail-0"])).resolves.toBeUndefined();
});

it("clears single blocks before it returns, wherever their vectors are", async () => {
  const blocks = addBlocks(2);
  await workers.store([...blocks, { blockId: "mail-0", datastoreId: NOTES.guid }]);
  const context = {
    vaultId: VAULT,
    datastoreGuid: MAIL.guid,
    vectorInfra: lanceDb,
    workerPool: workers as unknown as WorkerPoolSubsystem,
    dbInfra,
    executionContext: WorkerPayloadFactory.createForTest("embed", null).executionContext,
    logger: OTelLoggerFactory.getLogger("test"),
    deferSemanticHardDelete: false,
  };
  expect(await clearBlockVectors(context, ["mail-0", "unknown"])).toBe(1);
  expect(await workers.listBlocks()).toEqual(["mail-0", "mail-1", "notes-0", "notes-1"]);
  expect(await clearBlockVectors({ ...context, workerPool: undefined }, ["mail-1"])).toBe(0);

  const readRest = await embedInSemanticDatabase(blocks);
  expect(await clearSemanticBlockVectors(context, ["mail-0", "mail-1"])).toBe(2);
  expect(readRest()).toEqual({ items: ["notes-0 ready", "notes-1 ready"], vectors: 2 });
});
