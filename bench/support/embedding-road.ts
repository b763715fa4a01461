/*
 * Measures how long imported blocks take to become stored vectors, compared with writing the same
 * number of vectors straight into a LanceDB table. A worker thread answers the embedding requests,
 * and its address has to be in the environment before either side runs. The bare side goes first
 * and times the service and the writes separately. The other side starts an application on a
 * prepared vault, writes a finished import to a temporary database, publishes the event that
 * announces it and waits for the job to complete. The service's time is then subtracted from the
 * whole before the two are divided.
 */
import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { Worker } from "node:worker_threads";
import { connect } from "@lancedb/lancedb";
import { ImportV2EventType } from "../../shared/channels/import.ts";
import { createBusEvent } from "../../src/main/core/event-bus/bus-event.ts";
import type { QueryConnection } from "../../src/main/database/connection/query-connection.ts";
import {
  createVaultIndexes,
  createVaultTables,
} from "../../src/main/database/vault/schema/create-vault-schema.ts";
import { vaultDatabaseNames } from "../../src/main/database/vault-names.ts";
import { TempDatabase } from "../../src/main/features/import-v2/framework/temp-database.ts";
import { AugmentationJobRegistry } from "../../src/main/services/augmentation/jobs/augmentation-job-registry.ts";
import { createEmbeddingProvider } from "../../src/main/services/embeddings/providers/create-embedding-provider.ts";
import {
  EmbeddingApplication,
  USER_ID,
} from "../../src/main/services/embeddings/testing/embedding-application.ts";
import { getFlagCache } from "../../src/main/services/settings/flag-cache.ts";
import { collectionSchema } from "../../src/main/services/vectors/lancedb/collection-rows.ts";
import { shortContentHash } from "../../src/main/services/vectors/semantic/short-content-hash.ts";
import { measure } from "./measure.ts";

/**
 * The service, the table's schema and the provider all take this length; a vector of another
 * length wouldn't fit the table.
 */
const DIMENSION = 768;
const SLICE = 1000;
const VAULT = "vault-550e8400-e29b-41d4-a716-446655440000";
/**
 * Serves as the guid of the row in prepareVault and as the id in the event, so both have to stay
 * the same.
 */
const DATASTORE = "mail";
const LIMIT = 2;

/**
 * Leads the blocks of an import all the way to the vector store, as the application does it, with a service whose vectors
 * are ready-made. What the service alone takes for them doesn't count. The baseline are bare writes of the same vectors.
 */
export async function measureRoad(folder: string, blocks: number): Promise<void> {
  const service = new Worker(new URL("./ready-made-embeddings.ts", import.meta.url), {
    workerData: { dimension: DIMENSION },
  });
  // The first message of the worker is its port, so waiting for it also means waiting until the
  // service has one.
  const [port] = await once(service, "message");
  // Threads know only what stood in the environment before them.
  process.env.KESTRUNE_OPENAI_EMBEDDING_URL = `http://127.0.0.1:${port}/openai`;
  const { serviceMs, bareMs } = await writeBare(folder, blocks);
  const roadMs = await takeRoad(folder, blocks);
  await service.terminate();
  const [road, asked, bare] = [roadMs, serviceMs, bareMs].map((ms) => `${ms.toFixed(0)} ms`);
  console.log(`${blocks} blocks: ${road}, of which the service takes ${asked}; bare writes ${bare}`);
  // With 9,000 ms for the road, 3,000 ms for the service and 4,000 ms for bare writes, the ratio
  // is 6,000 / 4,000 = 1.5.
  console.log(`writing: ratio ${((roadMs - serviceMs) / bareMs).toFixed(2)} (at most ${LIMIT})`);
}

/**
 * Embeds and writes slice by slice, adding up both times over all slices.
 */
async function writeBare(folder: string, blocks: number) {
  const connection = await connect(join(folder, "bare"));
  const table = await connection.createEmptyTable("blocks", collectionSchema(DIMENSION));
  const provider = createEmbeddingProvider("openai", { apiKey: "secret", dimensions: DIMENSION });
  const times = { serviceMs: 0, bareMs: 0 };
  for (let start = 0; start < blocks; start += SLICE) {
    const ids = Array.from({ length: SLICE }, (_, index) => start + index);
    const startedAt = performance.now();
    // Vectors are matched to blocks by position, so the answer has to keep the order of the ids.
    const embeddings = await provider.embedBatch(ids.map(textOf), "document");
    const answeredAt = performance.now();
    // The rows are built after answeredAt is read, so making and hashing them counts as writing.
    await table.add(
      ids.map((id, index) => ({
        id: `${id}`,
        blockId: `block ${id}`,
        vaultId: VAULT,
        datastoreId: DATASTORE,
        document: shortContentHash(textOf(id)),
        vector: embeddings[index],
        createdAt: 1,
        updatedAt: 1,
      })),
    );
    times.serviceMs += answeredAt - startedAt;
    times.bareMs += performance.now() - answeredAt;
  }
  connection.close();
  return times;
}

/** From the end of the import to the end of its job. */
async function takeRoad(folder: string, blocks: number): Promise<number> {
  const application = new EmbeddingApplication(folder, VAULT, folder);
  const { connectionManager } = application.database;
  const names = vaultDatabaseNames(VAULT);
  // The folder has to exist before the connection opens the database. Without the recursive option
  // this throws if the folder is already there.
  mkdirSync(dirname(connectionManager.getDatabasePath(names.blocks)));
  const vault = connectionManager.getConnection(names.blocks);
  prepareVault(vault);
  const flags = { "embedding-enabled": true };
  // Replaced before the start, so that the application finds embeddings switched on and openai
  // chosen from the beginning. The cast lets this partial object stand in for complete settings.
  application.settings.getUserSettings = async () =>
    ({ featureFlags: flags, preferences: { "embedding-service": "openai" } }) as never;
  getFlagCache().update(USER_ID, flags);
  await application.start();
  const tempDbPath = await writeImport(folder, blocks);
  // Reads the jobs from the vault's own database, which is how the end of the work is noticed from
  // outside.
  const registry = new AugmentationJobRegistry(() => connectionManager.getConnection(names.blocks));
  // The job may not exist yet in the first rounds, hence the optional access. The pause between
  // looks leaves the main thread to the work itself and makes the result at most slightly late, by
  // about 20 ms.
  const { ms, longestPauseMs } = await measure(async () => {
    application.eventBus.publish(describeImport(tempDbPath, blocks));
    while (registry.listJobs(VAULT)[0]?.status !== "completed") {
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  });
  // The defaults cover an empty list as well as a job without counts.
  const [{ completedTasks = 0, failedTasks = 0 } = {}] = registry.listJobs(VAULT);
  const pause = `${longestPauseMs.toFixed(0)} ms`;
  console.log(
    `${completedTasks} tasks, ${failedTasks} failed; the main thread was busy for at most ${pause}`,
  );
  await application.stop();
  return ms;
}

/**
 * The datastore's last value, 1, refers to the datasource inserted just before it.
 */
function prepareVault(vault: QueryConnection): void {
  createVaultTables(vault);
  createVaultIndexes(vault);
  vault.run("INSERT INTO datasource (_id, name, ctime, mtime) VALUES (1, 'mail', 1, 1)");
  vault.run(
    `INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource)
      VALUES (?, 'Mail', '', 'active', 1, 1, 1)`,
    DATASTORE,
  );
}

async function writeImport(folder: string, blocks: number): Promise<string> {
  const dbPath = join(folder, "import.sqlite");
  const tempDb = new TempDatabase({ importId: "import", dbPath });
  await tempDb.initialize();
  // One transaction for all rows spares SQLite a commit per statement. Each block needs three rows
  // that share its uid: the content, the mark that it was added, and its place at level 1, which
  // also points to the content by id.
  tempDb.transactionSync(() => {
    for (let id = 1; id <= blocks; id += 1) {
      const uid = `block ${id}`;
      tempDb.run(
        `INSERT INTO new_state (id, source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, sequence)
          VALUES (?, ?, ?, 1, 1, 'sequence', 0, 0, 0)`,
        id,
        uid,
        textOf(id),
      );
      tempDb.run("INSERT INTO diff_result (source_uid, diff_type) VALUES (?, 'added')", uid);
      tempDb.run(
        "INSERT INTO hierarchy (source_uid, level, new_state_id, sequence) VALUES (?, 1, ?, 0)",
        uid,
        id,
      );
    }
  });
  // Whoever looks a block up has it indexed, as each import does.
  tempDb.get("SELECT 1 FROM new_state WHERE source_uid = ?", "");
  // Closed before the path is handed on, since the application opens this file itself.
  await tempDb.close();
  return dbPath;
}

/**
 * Stands for the end of a real import: tempDbPath leads to the blocks, and the vault and datastore
 * are those that prepareVault filled.
 */
function describeImport(tempDbPath: string, blocks: number) {
  const data = {
    importId: "import",
    vaultId: VAULT,
    datastoreId: DATASTORE,
    datastoreGuid: DATASTORE,
    datastoreName: "Mail",
    datasourceName: "mail",
    isUpdate: false,
    durationMs: 1,
    timestamp: Date.now(),
    correlation: { triggeredBy: "user" },
    tempDbPath,
    statistics: { blocksAdded: blocks },
  };
  const type = ImportV2EventType.OPERATION_COMPLETED;
  return createBusEvent({ type, category: "SYSTEM", severity: "info", data });
}

/**
 * The text depends on the id alone, so both sides embed texts of the same kind and no two blocks
 * share one: 7 gives "A message about 7. " five times.
 */
function textOf(id: number): string {
  return `A message about ${id}. `.repeat(5);
}
