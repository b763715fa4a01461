// Leads the blocks of an import all the way to the vector store, as the application does, with a service whose vectors are
// ready-made; and does only what it can't do without: asks the service, and writes its vectors bare.
//   npm run bench embedding-road [BLOCKS]
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { json } from "node:stream/consumers";
import { connect } from "@lancedb/lancedb";
import { ImportV2EventType } from "../shared/channels/import.ts";
import { createBusEvent } from "../src/main/core/event-bus/bus-event.ts";
import type { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import {
  createVaultIndexes,
  createVaultTables,
} from "../src/main/database/vault/schema/create-vault-schema.ts";
import { vaultDatabaseNames } from "../src/main/database/vault-names.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import { AugmentationJobRegistry } from "../src/main/services/augmentation/jobs/augmentation-job-registry.ts";
import { createEmbeddingProvider } from "../src/main/services/embeddings/providers/create-embedding-provider.ts";
import {
  EmbeddingApplication,
  USER_ID,
} from "../src/main/services/embeddings/testing/embedding-application.ts";
import { getFlagCache } from "../src/main/services/settings/flag-cache.ts";
import { collectionSchema } from "../src/main/services/vectors/lancedb/collection-rows.ts";
import { measure } from "./support/measure.ts";

/**
 * Keep this a multiple of BARE_SLICE: writeBare works in whole slices, so only then do both sides
 * handle the same number of blocks.
 */
const BLOCKS = Number(process.argv[2] ?? 100_000);
const DIMENSION = 768;
const BARE_SLICE = 1000;
const VAULT = "vault-550e8400-e29b-41d4-a716-446655440000";
const DATASTORE = "mail";
const LIMIT = 2;

const folder = mkdtempSync(join(tmpdir(), "kestrune-bench-"));
/**
 * Values lie between -0.05 and 0.05 with at most five decimals, which keeps the JSON of an answer
 * short: a random 0.75 becomes 2500 and then 0.025.
 */
const vectors = Array.from({ length: BARE_SLICE }, () =>
  Array.from({ length: DIMENSION }, () => Math.round((Math.random() - 0.5) * 1e4) / 1e5),
);
const server = await startService();
try {
  let writeMs = 0;
  // Only the time comes back from timeOf, so the share spent on writing leaves through the outer
  // variable. The parentheses make the line an assignment; without them the brace would open a
  // block.
  const bareMs = await timeOf(async () => {
    ({ writeMs } = await writeBare());
  });
  const roadMs = await takeRoad();
  const [road, bare, write] = [roadMs, bareMs, writeMs].map((ms) => `${ms.toFixed(0)} ms`);
  console.log(`${BLOCKS} blocks: ${road}, bare ${bare}, of which writing took ${write}`);
  console.log(`ratio ${(roadMs / bareMs).toFixed(2)} (at most ${LIMIT})`);
} finally {
  server.close();
  rmSync(folder, { recursive: true });
}
// Ends the process even if a connection, timer or thread would still keep it alive.
process.exit();

/** Speaks as the real one does. */
async function startService() {
  // Answers are kept by the number of texts asked for, as the vectors don't depend on the texts.
  // Turning them into JSON is thus paid once for each size of batch, not on each request.
  const answers = new Map<number, string>();
  // Takes the first vectors of the common stock, so a request may hold at most BARE_SLICE texts:
  // slice has no more to give.
  const answerOf = (count: number) => {
    const data = vectors
      .slice(0, count)
      .map((embedding, index) => ({ object: "embedding", index, embedding }));
    return JSON.stringify({ object: "list", model: "small", data, usage: { prompt_tokens: 1 } });
  };
  const service = createServer(async (request, response) => {
    const { input } = (await json(request)) as { readonly input: readonly string[] };
    const answer = answers.get(input.length) ?? answerOf(input.length);
    answers.set(input.length, answer);
    response.writeHead(200, { "content-type": "application/json" }).end(answer);
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens; so the
  // address is read after this wait.
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  const { port } = service.address() as AddressInfo;
  // Has to be set before either side asks for embeddings, which is why the service is started
  // ahead of both.
  process.env.KESTRUNE_OPENAI_EMBEDDING_URL = `http://127.0.0.1:${port}/openai`;
  return service;
}

/**
 * Goes strictly in turn: a slice is embedded, then written, and only then does the next begin.
 * Nothing overlaps, so the time of the writes can simply be summed and is part of the whole.
 */
async function writeBare(): Promise<{ readonly writeMs: number }> {
  const connection = await connect(join(folder, "bare"));
  const table = await connection.createEmptyTable("blocks", collectionSchema(DIMENSION));
  const provider = createEmbeddingProvider("openai", { apiKey: "secret", dimensions: DIMENSION });
  let writeMs = 0;
  for (let start = 0; start < BLOCKS; start += BARE_SLICE) {
    const ids = Array.from({ length: BARE_SLICE }, (_, index) => start + index);
    const embeddings = await provider.embedBatch(ids.map(textOf), "document");
    const rows = ids.map((id, index) => ({
      ...{ id: `${id}`, blockId: `block ${id}`, vaultId: VAULT, datastoreId: DATASTORE },
      ...{ document: textOf(id), vector: embeddings[index], createdAt: 1, updatedAt: 1 },
    }));
    // The rows are built before the clock starts, so only the store's own work counts as writing.
    writeMs += await timeOf(() => table.add(rows));
  }
  connection.close();
  return { writeMs };
}

/** From the end of the import to the end of its job. */
async function takeRoad(): Promise<number> {
  const application = new EmbeddingApplication(folder, VAULT, folder);
  const { connectionManager } = application.database;
  const names = vaultDatabaseNames(VAULT);
  // The folder has to be there before the connection opens its database in it.
  mkdirSync(dirname(connectionManager.getDatabasePath(names.blocks)));
  const vault = connectionManager.getConnection(names.blocks);
  prepareVault(vault);
  const flags = { "embedding-enabled": true };
  // Replaces the lookup of settings on this one instance, so that the application finds embeddings
  // switched on and the service chosen without any stored settings. The flag cache is given the
  // same flags below, so the two agree.
  application.settings.getUserSettings = async () =>
    ({ featureFlags: flags, preferences: { "embedding-service": "openai" } }) as never;
  getFlagCache().update(USER_ID, flags);
  await application.start();
  // Written before the clock starts: the road begins with the event that reports the import, not
  // with the import itself.
  const tempDbPath = await writeImport();
  const registry = new AugmentationJobRegistry(() => connectionManager.getConnection(names.blocks));
  const { ms: roadMs, longestPauseMs } = await measure(async () => {
    application.eventBus.publish(describeImport(tempDbPath));
    // Until the job exists the list is empty and the status undefined, which counts as not
    // completed. Looking every 20 ms can add about that much to the measured time, little beside a
    // road of seconds.
    while (registry.listJobs(VAULT)[0]?.status !== "completed") {
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  });
  // The defaults cover an empty list as well as missing counts, so the report prints zeros instead
  // of failing.
  const [{ completedTasks = 0, failedTasks = 0 } = {}] = registry.listJobs(VAULT);
  const pause = `${longestPauseMs.toFixed(0)} ms`;
  console.log(
    `${completedTasks} tasks, ${failedTasks} failed; the main thread was busy for at most ${pause}`,
  );
  // Comes before the return so that the application has let go of its files when the caller
  // removes the folder.
  await application.stop();
  return roadMs;
}

/**
 * The datasource gets the id 1 that the datastore then refers to, so it goes in first. The
 * datastore's guid is the same one that the event of describeImport names.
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

async function writeImport(): Promise<string> {
  const dbPath = join(folder, "import.sqlite");
  const tempDb = new TempDatabase({ importId: "import", dbPath });
  await tempDb.initialize();
  // One transaction for all rows: 100,000 blocks take 300,000 statements, and each would otherwise
  // be committed on its own.
  tempDb.transactionSync(() => {
    for (let id = 1; id <= BLOCKS; id += 1) {
      const uid = `block ${id}`;
      tempDb.run(
        `INSERT INTO new_state (id, source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, sequence)
          VALUES (?, ?, ?, 1, 1, 'sequence', 0, 0, 0)`,
        ...[id, uid, textOf(id)],
      );
      // A block needs all three rows, tied together by its source_uid: for id 7, "block 7" stands
      // in new_state, is marked as added here, and is placed in the hierarchy, which also points
      // back to id 7.
      tempDb.run("INSERT INTO diff_result (source_uid, diff_type) VALUES (?, 'added')", uid);
      tempDb.run(
        "INSERT INTO hierarchy (source_uid, level, new_state_id, sequence) VALUES (?, 1, ?, 0)",
        ...[uid, id],
      );
    }
  });
  // The file is closed before its path is handed on, so the application opens a finished database.
  await tempDb.close();
  return dbPath;
}

function describeImport(tempDbPath: string) {
  const data = {
    ...{ importId: "import", vaultId: VAULT, datastoreId: DATASTORE, datastoreGuid: DATASTORE },
    ...{ datastoreName: "Mail", datasourceName: "mail", isUpdate: false, durationMs: 1 },
    ...{ timestamp: Date.now(), correlation: { triggeredBy: "user" }, tempDbPath },
    statistics: { blocksAdded: BLOCKS },
  };
  const type = ImportV2EventType.OPERATION_COMPLETED;
  return createBusEvent({ type, category: "SYSTEM", severity: "info", data });
}

/**
 * Both sides use this text, so they embed strings of the same kind: for 7 it has 19 characters,
 * five times over, 95 in all.
 */
function textOf(id: number): string {
  return `A message about ${id}. `.repeat(5);
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}
