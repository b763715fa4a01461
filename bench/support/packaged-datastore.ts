// A datastore as fifty imports of a growing chat export leave it on the disk: a snapshot and the changes of each.
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { ImportStatistics } from "../../shared/imports/import-statistics.ts";
import { createEventRecord } from "../../src/main/database/vault/events/event-writers.ts";
import { recordTypedEvent } from "../../src/main/database/vault/events/record-typed-event.ts";
import { WorkerDbClient } from "../../src/main/database/worker/worker-db-client.ts";
import type { PropertyChange } from "../../src/main/features/import-v2/framework/property-change.ts";
import {
  type CsvBlock,
  CsvWriter,
  type CsvWriterConfig,
} from "../../src/main/features/import-v2/packages/csv-writer.ts";
import { BLOCKS_DIFF_CSV_SCHEMA_COMMENT } from "../../src/main/features/import-v2/packages/diff-predecessor.ts";
import { EventPackageManager } from "../../src/main/features/import-v2/packages/event-package-manager.ts";
import { WorkerFsApi } from "../../src/main/filesystem/worker/worker-fs-api.ts";
import { createFilledVault } from "./million-blocks.ts";
import { seededRandom, ZipfText } from "./zipf-text.ts";

const PAGE_ROWS = 1000;
const BLOCKS_PER_CONVERSATION = 40;
/** How many of a thousand blocks each import changes, deletes and adds. */
const PER_THOUSAND = { modified: 1, deleted: 0.2, added: 2 };

export interface PackagedDatastore {
  readonly vault: WorkerDbClient;
  readonly datastoreGuid: string;
  readonly datastoreId: number;
  readonly datastoreDir: string;
}

/** The vault knows the events, but holds no blocks. The last event leaves about so many. */
export async function createPackagedDatastore(
  folder: string,
  blockCount: number,
  eventCount: number,
): Promise<PackagedDatastore> {
  const dbPath = join(folder, "vault.db");
  createFilledVault(dbPath, 0);
  const vault = new WorkerDbClient({ dbPath });
  await vault.connect();
  const datastoreGuid = randomUUID();
  const datastoreId = addDatastore(vault, datastoreGuid);
  const datastore = {
    vault,
    datastoreGuid,
    datastoreId,
    datastoreDir: join(folder, "datastores", datastoreGuid),
  };
  const source = new GrowingSource(blockCount / (1 + ((eventCount - 1) * PER_THOUSAND.added) / 1000));
  for (let event = 1; event <= eventCount; event += 1) {
    const changed = event === 1 ? source.blocks : source.grow();
    await writeEvent(folder, datastore, source.blocks, changed);
  }
  return datastore;
}

function addDatastore({ db }: WorkerDbClient, guid: string): number {
  db.run("INSERT INTO datasource (name, ctime, mtime) VALUES ('chatgpt', 0, 0) ON CONFLICT DO NOTHING");
  return Number(
    db.run(
      `INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource)
       SELECT ?, 'Chats', '', 'active', 0, 0, _id FROM datasource WHERE name = 'chatgpt'`,
      guid,
    ).lastInsertRowid,
  );
}

class GrowingSource {
  readonly #random = seededRandom(1);
  readonly #text = new ZipfText(this.#random);
  #blocks: CsvBlock[] = [];
  #count = 0;

  constructor(blockCount: number) {
    while (this.#blocks.length < blockCount) this.#blocks.push(this.#createBlock());
  }

  get blocks(): readonly CsvBlock[] {
    return this.#blocks;
  }

  /** Some blocks here and there change or go, and new ones follow at the end. Tells what has changed. */
  grow(): readonly CsvBlock[] {
    const changed: CsvBlock[] = [];
    const deleted: CsvBlock[] = [];
    const addedCount = (this.#blocks.length * PER_THOUSAND.added) / 1000;
    this.#blocks = this.#blocks.flatMap((old): CsvBlock[] => {
      const fate = this.#random() * 1000;
      const block: CsvBlock = { ...old, diff_type: "unchanged", changes: "[]" };
      if (fate > PER_THOUSAND.modified + PER_THOUSAND.deleted || old.container === null) return [block];
      if (fate > PER_THOUSAND.modified) {
        deleted.push({ ...block, diff_type: "deleted" });
        return [];
      }
      const content = this.#text.words(40);
      const changes: PropertyChange[] = [{ property: "content", oldValue: old.content, newValue: content }];
      changed.push({ ...block, content, diff_type: "modified", changes: JSON.stringify(changes) });
      return changed.slice(-1);
    });
    for (let index = 0; index < addedCount; index += 1) {
      const block = this.#createBlock();
      this.#blocks.push(block);
      changed.push(block);
    }
    return [...changed, ...deleted];
  }

  #createBlock(): CsvBlock {
    const index = this.#count++;
    const conversation = Math.floor(index / BLOCKS_PER_CONVERSATION) * BLOCKS_PER_CONVERSATION;
    const isRoot = index === conversation;
    const time = 1_600_000_000_000 + index * 1000;
    const type = isRoot ? "Conversation" : "Message";
    const properties = { role: index % 2 ? "user" : "assistant", model: "large" };
    return {
      source_uid: `chat-${index}`,
      content: this.#text.words(40),
      ...{ ctime: time, mtime: time, sequence: index - conversation, structure_type: "sequence" },
      container: isRoot ? null : `chat-${conversation}`,
      metadata: JSON.stringify({ version: 1, shape: ["communication"], entity: { type, properties } }),
      ...{ is_boundary: Number(isRoot), is_entry: Number(isRoot), diff_type: "added", changes: "[]" },
    };
  }
}

async function writeEvent(
  folder: string,
  { vault, datastoreGuid, datastoreId }: PackagedDatastore,
  blocks: readonly CsvBlock[],
  changed: readonly CsvBlock[],
): Promise<void> {
  const manager = new EventPackageManager(folder);
  const importId = randomUUID();
  const importType = blocks === changed ? "import" : "update";
  const event = await manager.createEventPackage(importId, {
    datastoreGuid,
    datasourceName: "chatgpt",
    importType,
  });
  const columns = { includeDiff: true, streaming: true };
  await writeCsv(folder, event.csvPath, blocks, columns);
  await writeCsv(folder, event.diffCsvPath, changed, {
    ...{ ...columns, includeIdentityColumns: true, schemaComment: BLOCKS_DIFF_CSV_SCHEMA_COMMENT },
  });
  const statistics = { datastore: {}, activity: {} };
  await manager.commitEventPackage(event, statistics as ImportStatistics);
  const eventId = await createEventRecord(vault, importType, importId);
  const eventSequence = event.metadata.sequence;
  const refs = { eventId, datastoreId, datastoreGuid, eventSequence, eventType: importType };
  const input = { datasourceName: "chatgpt", source: null };
  await recordTypedEvent(vault, { importId, refs, executionContext: {}, input }, statistics);
}

async function writeCsv(
  folder: string,
  outputPath: string,
  blocks: readonly CsvBlock[],
  columns: Partial<CsvWriterConfig>,
): Promise<void> {
  const executionContext = {
    ...{ userId: "ann", vaultId: "vault-1", vaultPath: folder, dbPath: "", tempDir: folder },
    ...{ readablePaths: [folder], writablePaths: [folder], importSourcePath: "", externalResourcesPath: "" },
  };
  const writer = new CsvWriter({ ...columns, fsApi: new WorkerFsApi({ executionContext }), outputPath });
  await writer.initialize();
  for (let start = 0; start < blocks.length; start += PAGE_ROWS) {
    await writer.writeBlocks(blocks.slice(start, start + PAGE_ROWS));
  }
  await writer.close();
}
