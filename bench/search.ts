// Asks a vault of a million blocks, a fifth of them embedded, 500 questions of different kinds: by word as the window does,
// with a second step where the first finds little, and by word and meaning at once. Beside each of them stands the bare
// query for the closest vectors. Then the same while other texts are being embedded.
//   npm run bench search [BLOCKS] [QUESTIONS]
import { once } from "node:events";
import { linkSync, mkdirSync, rmSync } from "node:fs";
import { dirname } from "node:path";
import { Worker } from "node:worker_threads";
import { connect, type Table } from "@lancedb/lancedb";
import Database from "better-sqlite3";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../src/main/core/platform/platform-shell.ts";
import { WorkerPayloadFactory } from "../src/main/core/workers/worker-payload-factory.ts";
import { WorkerPoolSubsystem } from "../src/main/core/workers/worker-pool-subsystem.ts";
import { initializeDatabaseInfrastructure } from "../src/main/database/initialize-database-infrastructure.ts";
import { userContext } from "../src/main/database/testing/test-contexts.ts";
import { vaultDatabaseNames } from "../src/main/database/vault-names.ts";
import { FakeRequestHub } from "../src/main/interfaces/SubSystem/testing/fake-request-hub.ts";
import { VaultReaders } from "../src/main/services/data-grid/reader/vault-readers.ts";
import type { EmbedRecordsTask } from "../src/main/services/embeddings/embed-task.ts";
import { HybridSearchService } from "../src/main/services/search/hybrid/hybrid-search-service.ts";
import { getFlagCache } from "../src/main/services/settings/flag-cache.ts";
import { createVectorProvider } from "../src/main/services/vectors/create-vector-provider.ts";
import { collectionSchema } from "../src/main/services/vectors/lancedb/collection-rows.ts";
import { resolveLanceDbRootPath } from "../src/main/services/vectors/resolve-lance-db-root-path.ts";
import { createVectorInfrastructure } from "../src/main/services/vectors/vector-infrastructure.ts";
import type { Shell } from "../src/shell/api/shell.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { tidyMemory } from "./support/tidy-memory.ts";
import { seededRandom, wordOf } from "./support/zipf-text.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const QUESTIONS = Number(process.argv[3] ?? 500);
/**
 * One block in this many is embedded, namely those whose _id is divisible by 5.
 */
const EMBEDDED_SHARE = 5;
const DIMENSION = 768;
/**
 * So many rows go into the vector table with each add.
 */
const SLICE = 10_000;
const LIMIT = 20;
const JOBS = 2;
const TEXTS_PER_TASK = 250;
const VAULT_ID = "550e8400-e29b-41d4-a716-446655440000";
const VAULT = `vault-${VAULT_ID}`;
const COLLECTION = `v-${VAULT_ID}-blocks`;
/**
 * The size of a page of results is also the threshold below which the second step runs.
 */
const PAGE = 50;
const WORD_GOAL_MS = 150;
const STEPS_GOAL_MS = 300;
const JOINED_GOAL_MS = 100;
const PAUSE_GOAL_MS = 50;

/**
 * The times of one question, all in milliseconds.
 */
interface Round {
  readonly kind: string;
  /**
   * Taken while the joined search runs beside it, so it includes what the two cost each other.
   */
  readonly wordMs: number;
  /** With a second step where the first finds little: what holds the words in several passages. */
  readonly stepsMs: number;
  readonly joinedMs: number;
  /**
   * The closest vectors alone, asked for with the same vector as the joined search and before it.
   */
  readonly bareMs: number;
  /** What the main thread did for it, in one go or not. The clock would also count the pauses of a busy machine. */
  readonly mainMs: number;
}

const prepared = prepareVault("search", BLOCKS, "");
const folder = makeTemporaryFolder();
const random = seededRandom(7);
/**
 * A thousand random vectors serve all blocks and questions, which saves making 768 numbers for
 * each of 200,000 rows. Many rows therefore share a vector.
 */
const vectors = Array.from({ length: 1000 }, () => Array.from({ length: DIMENSION }, () => random() - 0.5));
/**
 * Gives a whole number from 0 to end - 1, and 0 when end is 0.
 */
const upTo = (end: number) => Math.floor(random() * end);
const anyVector = () => vectors[upTo(vectors.length)]!;

OTelLoggerFactory.setLogLevel("error");
providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
const eventBus = new CentralEventBus();
const dbInfra = initializeDatabaseInfrastructure({ appDataPath: folder, vaultsBasePath: folder });
const { connectionManager } = dbInfra;
const databasePath = connectionManager.getDatabasePath(vaultDatabaseNames(VAULT).blocks);
const logger = OTelLoggerFactory.getLogger("kestrune.bench.search");
const workerPool = new WorkerPoolSubsystem(eventBus, { logger });
const readers = new VaultReaders();
/** They remember nothing of the search by word and meaning. */
const readersForSteps = new VaultReaders();
const embeddings = new Worker(new URL("./support/ready-made-embeddings.ts", import.meta.url), {
  workerData: { dimension: DIMENSION },
});
// Threads know only what stood in the environment before them.
const [port] = await once(embeddings, "message");
// The service thread reports its port in its first message. The address must be set before the
// worker pool is initialized, whose threads would otherwise not see it.
process.env.KESTRUNE_OPENAI_EMBEDDING_URL = `http://127.0.0.1:${port}/openai`;
try {
  mkdirSync(dirname(databasePath));
  // A hard link spares copying a large file, and deleting the folder later leaves the prepared
  // vault in place. Both names lead to the same data, so whatever is written through this path
  // also changes the prepared file. Both must lie on the same file system.
  linkSync(prepared, databasePath);
  await workerPool.initialize();
  const questions = listQuestions();
  const table = await embedBlocks();
  tidyMemory();
  const ask = createAsker(table);
  // The first five questions are asked once without being recorded, so that the cost of starting
  // up does not end up in the report.
  for (const { query } of questions.slice(0, 5)) await ask("first", query);
  await report("Nothing else goes on", questions, ask);
  // `await using` disposes of this at the end of the try block, hence before the finally block.
  // The jobs have ended by the time the pool they run in is shut down.
  await using embedding = startEmbedding();
  // A fifth of the questions is enough here: 100 of 500. Rounding up keeps at least one.
  await report("Texts are being embedded", questions.slice(0, Math.ceil(QUESTIONS / 5)), ask);
  console.log(`meanwhile, ${embedding.countTexts()} texts were embedded`);
} finally {
  // What uses something is ended before the thing it uses: the pool before the embedding service
  // that its tasks call, and the readers and connections before the folder with the database.
  await readers.shutdown();
  await readersForSteps.shutdown();
  await workerPool.shutdown();
  await embeddings.terminate();
  await connectionManager.closeAllConnections();
  rmSync(folder, { recursive: true });
}
process.exit();

function listQuestions(): { readonly kind: string; readonly query: string }[] {
  const vault = new Database(databasePath, { readonly: true });
  const read = vault.prepare<[number], string>("SELECT content FROM block WHERE _id = ?").pluck();
  // Takes `count` successive words from a random block. A text of four words gives all four when
  // six are wanted, since the start is then 0. A missing or empty block gives a single made-up
  // word instead.
  const passage = (count: number) => {
    const words = (read.get(1 + upTo(BLOCKS - 1)) ?? "").split(" ");
    const start = upTo(Math.max(1, words.length - count));
    return words.slice(start, start + count).join(" ") || wordOf(upTo(1000));
  };
  // Finds the first mail after a random block. The start lies in the first half of the vault,
  // which leaves the other half to find one in; the caller relies on there being a result.
  const findMail = vault.prepare<[number], { id: number; subject: string }>(`
    SELECT _id AS id, metadata ->> '$.entity.properties.subject' AS subject FROM block
    WHERE _id > ? AND is_entry AND metadata ->> '$.entity.type' = 'Email' LIMIT 1`);
  const listParagraphs = vault
    .prepare<[number], string>("SELECT content FROM block WHERE container = ?")
    .pluck();
  const anyOf = <Item>(items: readonly Item[]) => items[upTo(items.length)]!;
  // Joins one word of the subject with one word from each of two paragraphs, which often leaves no
  // single passage that holds all three. Such questions are what the second step is for.
  const wordsOfMail = () => {
    const { id, subject } = findMail.get(upTo(BLOCKS / 2))!;
    const paragraphs = listParagraphs.all(id);
    const first = upTo(paragraphs.length);
    // The offset lies between 1 and n - 1, so with two or more paragraphs the second differs from
    // the first. With four paragraphs, first = 3 and a draw of 1 give (3 + 1 + 1) % 4 = 1.
    const second = (first + 1 + upTo(paragraphs.length - 1)) % paragraphs.length;
    return [subject, paragraphs[first]!, paragraphs[second]!].map((text) => anyOf(text.split(" "))).join(" ");
  };
  // The entries are functions, so each question draws new words. A higher number for wordOf means
  // a rarer word. The odd spelling puts a combining acute accent behind the first vowel, and a
  // word without one stays as it is.
  const kinds: Readonly<Record<string, () => string>> = {
    "rare word": () => wordOf(10_000 + upTo(40_000)),
    "common word": () => wordOf(20 + upTo(500)),
    "word that nobody spells like that": () => wordOf(upTo(40_000)).replace(/[aeiou]/, "$&\u0301"),
    "two words": () => `${wordOf(200 + upTo(2000))} ${wordOf(200 + upTo(2000))}`,
    "beginning of a word": () => `${wordOf(10_000 + upTo(40_000)).slice(0, 4)}*`,
    "either word": () => `${wordOf(500 + upTo(5000))} OR ${wordOf(500 + upTo(5000))}`,
    "one word without another": () => `${wordOf(500 + upTo(5000))} NOT ${wordOf(upTo(100))}`,
    "words from all over a mail": wordsOfMail,
    // The quotes ask for the three words next to each other and in this order.
    phrase: () => `"${passage(3)}"`,
    "half a sentence": () => passage(6),
    "whole sentence": () => passage(14),
    "question that no text answers": () => Array.from({ length: 8 }, () => wordOf(upTo(20_000))).join(" "),
  };
  const names = Object.keys(kinds);
  // The kinds take turns, so their numbers differ by one at most: of 500 questions, the first
  // eight of the twelve kinds get 42 and the others 41. It also means that a short run still meets
  // many kinds.
  const questions = Array.from({ length: QUESTIONS }, (_, index) => {
    const kind = names[index % names.length]!;
    return { kind, query: kinds[kind]!() };
  });
  vault.close();
  return questions;
}

/**
 * Fills the vector table directly, with ready vectors in place of a model's. The block's
 * source_uid serves as the row's id, and the first 500 characters of its content as the document.
 */
async function embedBlocks(): Promise<Table> {
  const connection = await connect(resolveLanceDbRootPath(connectionManager, VAULT));
  const table = await connection.createEmptyTable(COLLECTION, collectionSchema(DIMENSION));
  const vault = new Database(databasePath, { readonly: true });
  const read = vault.prepare<unknown[], { uid: string; text: string }>(
    "SELECT source_uid AS uid, substr(content, 1, 500) AS text FROM block WHERE _id > ? AND _id <= ? AND _id % ? = 0",
  );
  // A range of 50,000 ids holds 10,000 whose _id is divisible by 5, which is one slice. A million
  // blocks take 20 ranges.
  const range = SLICE * EMBEDDED_SHARE;
  for (let start = 0; start < BLOCKS; start += range) {
    const rows = read
      .all(start, Math.min(start + range, BLOCKS), EMBEDDED_SHARE)
      .map(({ uid, text }) => ({
        id: uid,
        blockId: uid,
        vaultId: VAULT_ID,
        datastoreId: "1",
        document: text,
        vector: anyVector(),
        createdAt: 1,
        updatedAt: 1,
      }));
    // The last range can be without a match: of 50,003 blocks, the ids 50,001 to 50,003 contain no
    // multiple of 5.
    if (rows.length > 0) await table.add(rows);
  }
  vault.close();
  return table;
}

/**
 * Sets up the search service once and returns a function that times a single question in all ways.
 * The questions share the variable `embedding`, so they must be asked one after another.
 */
function createAsker(table: Table) {
  const provider = createVectorProvider({ kind: "lancedb", connectionManager });
  const vectorInfra = createVectorInfrastructure({ provider, eventBus });
  vectorInfra.markReady();
  getFlagCache().update("ada", { "search-clustering-enabled": true });
  let embedding = anyVector();
  // Stands in for the model and returns the current vector at once, so the joined time contains no
  // wait for an embedding.
  const embedQuery = async () => ({ embedding, modelKey: "openai:small", dimensions: DIMENSION });
  const service = new HybridSearchService({
    dbInfra,
    vectorInfra,
    workerPool,
    readers,
    queryEmbeddingService: { embedQuery },
    publishClusterEvent: () => {},
  });
  const columns = ["id", "blockId", "vaultId", "document", "_distance"];
  // The baseline fetches the 60 closest rows by cosine distance, three times as many as the joined
  // search is asked for.
  const findBare = () =>
    table
      .vectorSearch(embedding)
      .distanceType("cosine")
      .limit(LIMIT * 3)
      .select(columns)
      .toArray();
  return async (kind: string, query: string): Promise<Round> => {
    // Chosen before either search starts, so that the bare query and the joined one look for the
    // same vector.
    embedding = anyVector();
    // Embedding jobs tidy up what the table consisted of before.
    await table.checkoutLatest();
    const bareMs = await timeOf(findBare);
    // Read after the bare query and again before the second step, so mainMs covers only the search
    // by word and the joined one.
    const usedBefore = process.threadCpuUsage();
    const pagination = { limit: PAGE, offset: 0 };
    const byWord = { database: VAULT, query, pagination, sorts: [], snippetTokens: 1, isForPeople: true };
    // Entries are looked up only if fewer than 50 passages were found in total, so for frequent
    // words this amounts to a single search.
    const findInSteps = async () => {
      const find = (finds: "passages" | "entries") =>
        readersForSteps.read(databasePath, "search", { ...byWord, finds });
      if ((await find("passages")).totalCount < PAGE) await find("entries");
    };
    const search = async () => {
      const request = { vaultId: VAULT, query, limit: LIMIT, semanticWeight: 0.5 };
      const { limitations } = (await service.search(userContext(VAULT), request)).meta;
      // An answer that lacks a part would be quick for the wrong reason, so it ends the run
      // instead of entering the times.
      if (limitations) throw new Error(`The answer lacks something: ${limitations.join(", ")}`);
    };
    // Both start together, as they compete for the same machine in use. The bare query ran alone
    // before them.
    const [wordMs, joinedMs] = await Promise.all([
      timeOf(() => readers.readEncoded(databasePath, "search", { ...byWord, finds: "passages" })),
      timeOf(search),
    ]);
    const { user, system } = process.threadCpuUsage(usedBefore);
    const stepsMs = await timeOf(findInSteps);
    // The CPU times come in microseconds: 3000 for user and 1000 for system make 4 ms.
    return { kind, wordMs, stepsMs, joinedMs, bareMs, mainMs: (user + system) / 1000 };
  };
}

async function report(
  title: string,
  questions: readonly { readonly kind: string; readonly query: string }[],
  ask: (kind: string, query: string) => Promise<Round>,
): Promise<void> {
  const rounds: Round[] = [];
  // One question has to finish before the next begins, both for the shared vector and to keep
  // their times apart.
  for (const { kind, query } of questions) rounds.push(await ask(kind, query));
  console.log(`\n${title}: 95 of 100 answers within`);
  const columns = ["by word", "both steps", "joined", "bare vectors", "joined - bare"];
  console.log(`${"".padEnd(32)}${columns.map((column) => column.padStart(14)).join("")}`);
  // A Map yields pairs of kind and rounds, so the pair for all rounds can stand in front of them
  // and be printed by the same code.
  for (const [kind, some] of [["all", rounds] as const, ...Map.groupBy(rounds, (round) => round.kind)]) {
    const times = [
      some.map(({ wordMs }) => wordMs),
      some.map(({ stepsMs }) => stepsMs),
      some.map(({ joinedMs }) => joinedMs),
      some.map(({ bareMs }) => bareMs),
      some.map(({ joinedMs, bareMs }) => joinedMs - bareMs),
    ];
    const cells = times.map((values) => `${nearlyAll(values).toFixed(0)} ms`.padStart(14));
    console.log(`${kind.padEnd(32)}${cells.join("")}`);
  }
  const word = nearlyAll(rounds.map(({ wordMs }) => wordMs));
  const steps = nearlyAll(rounds.map(({ stepsMs }) => stepsMs));
  // The difference is formed for each question before the 95th percentile is taken, so it is not
  // the difference of the two columns printed above.
  const beyond = nearlyAll(rounds.map(({ joinedMs, bareMs }) => joinedMs - bareMs));
  // Here the worst round counts, not the 95th percentile, since a single long pause is already
  // felt.
  const main = Math.max(...rounds.map(({ mainMs }) => mainMs));
  console.log(`by word: ${(word / WORD_GOAL_MS).toFixed(2)} of the ${WORD_GOAL_MS} ms that it may take`);
  console.log(`with the second step: ${(steps / STEPS_GOAL_MS).toFixed(2)} of ${STEPS_GOAL_MS} ms`);
  console.log(
    `joined: ${(beyond / JOINED_GOAL_MS).toFixed(2)} of the ${JOINED_GOAL_MS} ms beyond bare vectors`,
  );
  console.log(`main thread at work for ${main.toFixed(0)} ms at most (allowed: ${PAUSE_GOAL_MS})`);
}

/** Keeps as many threads at work as embedding jobs do. */
function startEmbedding() {
  let isStopped = false;
  let count = 0;
  // Each job hands over one task after another until it is told to stop, and a task already begun
  // is still completed.
  const embed = async (job: number) => {
    while (!isStopped) {
      const records = Array.from({ length: TEXTS_PER_TASK }, (_, index) => {
        // The job's number keeps the two jobs apart. The count has risen by the time a job comes
        // round again, so its next texts get new ids as well.
        const id = `${job}-${count}-${index}`;
        return {
          itemGuid: id,
          canonicalGuid: id,
          canonicalTable: "blocks",
          representation: "composed",
          collectionKey: `blocks.text.${DIMENSION}`,
          contentText: `A new text ${id}. `.repeat(10),
        };
      });
      const rootPath = resolveLanceDbRootPath(connectionManager, VAULT);
      // The tasks write to the same collection that is being searched, so the searches meet a
      // table that keeps changing.
      const data: EmbedRecordsTask = {
        provider: "openai",
        model: "small",
        modelKey: "openai:small",
        dimensions: DIMENSION,
        apiKey: "key",
        records,
        vectorStore: {
          provider: "lancedb",
          rootPath,
          collectionName: COLLECTION,
          vaultId: VAULT_ID,
          datastoreId: "1",
        },
      };
      const payload = WorkerPayloadFactory.createForTest("embed", data);
      const { result, error } = await workerPool.runTask<{ embedded?: number }>(payload);
      // A task that embeds nothing fails its job, since the report would otherwise claim a load
      // that was not there.
      if (!result?.embedded) throw new Error("Nothing was embedded", { cause: error ?? result });
      count += result.embedded;
    }
  };
  // Both jobs begin at once, without waiting for the first question.
  const jobs = Promise.all(Array.from({ length: JOBS }, (_, job) => embed(job)));
  return {
    countTexts: () => count,
    // Sets the flag and then waits for the tasks still under way. If a job has failed, its error
    // comes out here.
    [Symbol.asyncDispose]: async () => {
      isStopped = true;
      await jobs;
    },
  };
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

/**
 * Takes the smallest value that at least 95 % of the values do not exceed: index 94 of 100 and
 * index 474 of 500. A single value is its own result, and the list must not be empty.
 */
function nearlyAll(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[Math.ceil(values.length * 0.95) - 1]!;
}
