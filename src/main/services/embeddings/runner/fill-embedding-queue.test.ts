import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { NewTask } from "../../augmentation/jobs/augmentation-job-db.ts";
import { type EmbeddingJobConfig, EmbeddingJobConfigSchema } from "./embedding-job-config.ts";
import type { EmbeddingTaskPayload } from "./embedding-task-payload.ts";
import { EMPTY_QUEUE, fillEmbeddingQueue } from "./fill-embedding-queue.ts";
import { ImportSource } from "./import-source.ts";

type Change = readonly [
  uid: string,
  type: "added" | "modified" | "deleted" | "unchanged",
  text?: string,
  previousUid?: string | undefined,
  change?: object,
];

async function importOf(changes: readonly Change[]): Promise<string> {
  const dbPath = join(tempFolder(), "import.sqlite");
  const tempDb = new TempDatabase({ importId: "a", dbPath });
  await tempDb.initialize();
  onTestFinished(() => tempDb.close());
  tempDb.transactionSync(() => {
    for (const [uid, type, text, previousUid, change] of changes) {
      const renaming = { property: "source_uid", oldValue: previousUid, newValue: uid };
      const told = [...(previousUid ? [renaming] : []), ...(change ? [change] : [])];
      tempDb.run(
        "INSERT INTO diff_result (source_uid, diff_type, changes) VALUES (?, ?, ?)",
        uid,
        type,
        JSON.stringify(told),
      );
      if (text === undefined) continue;
      tempDb.run(
        `INSERT INTO new_state (source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, sequence)
          VALUES (?, ?, 1, 1, 'sequence', 0, 0, 0)`,
        uid,
        text,
      );
    }
  });
  return dbPath;
}

/** Fills the queue in as many steps as it can take. */
function fill(tempDbPath: string, more: Partial<EmbeddingJobConfig> = {}) {
  const config = EmbeddingJobConfigSchema.parse({
    provider: "openai",
    modelKey: "openai:small",
    consumerName: "embedding",
    apiKey: "secret",
    defaults: { model: "small", dimensions: 768, batchSize: 10 },
    semanticDbPath: "semantic.db",
    vaultDbPath: "vault.db",
    tempDbPath,
    datasourceName: "markdown",
    ...more,
  });
  const rows: NewTask[] = [];
  let progress = EMPTY_QUEUE;
  while (!progress.isComplete) {
    const source = new ImportSource(tempDbPath, config.onlyRemovals);
    const queue = { insertTasks: (tasks: readonly NewTask[]) => void rows.push(...tasks) };
    progress = fillEmbeddingQueue(config, source, queue, progress, 0);
    source.close();
  }
  expect(rows.map(({ sequence }) => sequence)).toEqual([...rows.keys()]);
  expect(JSON.stringify(rows)).not.toContain("secret");
  return rows.map(({ payloadJson }) => {
    const { records, deleteGuids = [] }: EmbeddingTaskPayload = JSON.parse(payloadJson);
    return { embedded: records.map(({ canonicalGuid }) => canonicalGuid), deleted: deleteGuids };
  });
}

it("cuts what an import has changed into tasks, and forgets texts that were deleted or emptied", async () => {
  const added = Array.from({ length: 11 }, (_, index) => [`n${index + 10}`, "added", "text"] as const);
  const path = await importOf([
    ...added,
    ["changed", "modified", "new text"],
    ["emptied", "modified", " \u00a0\n"],
    ["blank", "added", " "],
    ["same", "unchanged", "text"],
    ["gone", "deleted"],
  ]);
  const uids = added.map(([uid]) => uid);
  expect(fill(path, { deleteGuids: ["older"] })).toEqual([
    { embedded: uids.slice(0, 10), deleted: ["older", "gone", "emptied"] },
    { embedded: ["n20", "changed"], deleted: [] },
  ]);
  expect(fill(path, { onlyRemovals: true })).toEqual([
    { embedded: [], deleted: ["gone", "changed", "emptied"] },
  ]);
});

it("forgets no text of which only the time or place is another when it embeds nothing", async () => {
  const [oldValue, newValue] = [1, 2].map((date) => JSON.stringify({ envelope: { date } }));
  const path = await importOf([
    ["later", "modified", "text", undefined, { property: "metadata", oldValue, newValue }],
    ["moved", "modified", "text", undefined, { property: "sequence", oldValue: 1, newValue: 2 }],
    ["reworded", "modified", "text", undefined, { property: "content", oldValue: "old", newValue: "text" }],
  ]);
  expect(fill(path, { onlyRemovals: true })).toEqual([{ embedded: [], deleted: ["reworded"] }]);
});

it("has the vectors of blocks with new names wait under the old ones, unless others bear these", async () => {
  const path = await importOf([
    ["line-2", "modified", "text", "line-1"],
    ["line-3", "modified", "text", "line-2"],
    ["gone", "deleted"],
  ]);
  expect(fill(path)).toEqual([
    { embedded: ["line-2", "line-3"], deleted: ["gone"] },
    { embedded: [], deleted: ["line-1"] },
  ]);
});

it("makes no task of nothing, and several of very many deletions", async () => {
  expect(fill(await importOf([["same", "unchanged", "text"]]))).toEqual([]);
  const gone = Array.from({ length: 2001 }, (_, index) => [`b${index}`, "deleted"] as const);
  const tasks = fill(await importOf([...gone, ["new", "added", "text"]]));
  expect(tasks.map(({ deleted }) => deleted.length)).toEqual([1000, 1000, 1]);
  expect(tasks.at(-1)?.embedded).toEqual(["new"]);
});

it("loses and repeats no block between two steps", async () => {
  const blocks = Array.from({ length: 1005 }, (_, index) => {
    const type = index % 3 === 0 ? "modified" : "added";
    return [`b:${index}`, type, "text"] as const;
  });
  const tasks = fill(await importOf(blocks));
  const embedded = tasks.flatMap((task) => task.embedded);
  expect(embedded.toSorted()).toEqual(blocks.map(([uid]) => uid).sort());
});
