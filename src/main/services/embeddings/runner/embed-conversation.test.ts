/*
 * Takes a small conversation through import, queue and embedding, and checks what is sent to the
 * service and what is stored. Each case fills a list of tasks from either the import's temporary
 * database or the vault and runs them in turn. No text may be sent twice, though each block has to
 * end up with an entry.
 */
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import {
  createTestVault,
  importInThread,
} from "../../../features/import-v2/pipeline/testing/import-worker-run.ts";
import {
  rawConversation,
  writeExport,
} from "../../../features/import-v2/plugins/chatgpt/testing/sample-export.ts";
import type { NewTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";
import { startEmbeddingServices } from "../testing/embedding-services.ts";
import { runEmbedTask } from "../workers/run-embed-task.ts";
import { DatastoreSource } from "./datastore-source.ts";
import { EmbeddingJobConfigSchema } from "./embedding-job-config.ts";
import { EMPTY_QUEUE, fillEmbeddingQueue } from "./fill-embedding-queue.ts";
import { ImportSource } from "./import-source.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

async function importConversation() {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  const messages = [
    { role: "user", content: "Who was Marie Curie?" },
    { content: "She was a physicist. citeturn0search1" },
    { role: "user", content: "Where was she born?\n\nAnd when?" },
    { content: "In Warsaw, in 1867." },
  ];
  writeExport(path, { "conversations.json": [rawConversation("c", messages)] });
  const { tempDbPath } = await importInThread(vault, "chatgpt", path);
  return { ...vault, tempDbPath };
}

// With one record in a task, a repetition has to be noticed across tasks; with 100, within one.
it.each([
  ["an import", "each for itself", 1],
  ["an import", "together", 100],
  ["a whole datastore", "each for itself", 1],
] as const)("sends what a message and its paragraph say once, from %s, %s", async (kind, _how, batchSize) => {
  await using services = await startEmbeddingServices();
  const { tempDbPath, dbPath, folder, client } = await importConversation();
  const semanticDbPath = join(folder, "semantic.db");
  const source =
    kind === "an import" ? new ImportSource(tempDbPath, false) : new DatastoreSource(dbPath, 1, false);
  // The schema wants exactly one of `tempDbPath` and `wholeDatastore`. `tempDbPath` is given for
  // both kinds, since the source is built above and not from this config.
  const config = EmbeddingJobConfigSchema.parse({
    provider: "openai",
    modelKey: "openai:small",
    consumerName: "embedding",
    defaults: { model: "small", dimensions: 768, batchSize },
    semanticDbPath,
    vaultDbPath: dbPath,
    tempDbPath,
    datasourceName: "chatgpt",
  });
  const tasks: NewTask[] = [];
  const queue = { insertTasks: (added: readonly NewTask[]) => void tasks.push(...added) };
  // The deadline is infinite, so that time doesn't stop this single call before the queue is full.
  fillEmbeddingQueue(config, source, queue, EMPTY_QUEUE, Number.POSITIVE_INFINITY);
  source.close();
  for (const { payloadJson } of tasks) {
    // Payloads carry no key, so one is added as each task runs.
    const result = await runEmbedTask({ ...JSON.parse(payloadJson), apiKey: `${kind} ${batchSize}` }, logger);
    expect(result).toMatchObject({ failed: 0 });
  }

  const sent = services.requests.flatMap(({ texts }) => texts).filter((text) => text !== "test");
  // The message of two paragraphs is expected as its paragraphs, not once more as a whole. Sorting
  // keeps the order of the requests out of the comparison.
  expect(sent.toSorted()).toEqual([
    "About c",
    "About c\nAnd when?",
    "About c\nIn Warsaw, in 1867.",
    "About c\nShe was a physicist. [2]",
    "About c\nWhere was she born?",
    "About c\nWho was Marie Curie?",
  ]);
  const store = new WorkerSemanticDbClient(semanticDbPath);
  store.connect();
  const embedded = store.connection.all("SELECT canonical_guid AS uid FROM semantic_items ORDER BY uid");
  store.close();
  // Blocks whose text wasn't sent a second time must be stored too, so the entries are compared
  // with all blocks of the vault.
  expect(embedded).toEqual(client.db.all("SELECT source_uid AS uid FROM block ORDER BY uid"));
});
