// A datastore as fifty imports of a growing chat export leave it on the disk: a snapshot and the changes of each.
import { randomUUID } from "node:crypto";
import { open } from "node:fs/promises";
import { join } from "node:path";
import type { ImportStatistics } from "../../shared/imports/import-statistics.ts";
import { createEventRecord } from "../../src/main/database/vault/events/event-writers.ts";
import { recordTypedEvent } from "../../src/main/database/vault/events/record-typed-event.ts";
import { WorkerDbClient } from "../../src/main/database/worker/worker-db-client.ts";
import type { PropertyChange } from "../../src/main/features/import-v2/framework/property-change.ts";
import type { DiffType } from "../../src/main/features/import-v2/framework/write-block-row.ts";
import { toCsvLine } from "../../src/main/features/import-v2/packages/csv-line.ts";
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

/**
 * The number of changed blocks built and handed to the writer at a time, which bounds the texts in
 * memory.
 */
const PAGE_ROWS = 1000;
/**
 * Blocks 0 to 39 form the first conversation, 40 to 79 the second, and so on. The first block of
 * each is its root.
 */
const BLOCKS_PER_CONVERSATION = 40;
/** How many of a thousand blocks each import changes, deletes and adds. */
const PER_THOUSAND = { modified: 1, deleted: 0.2, added: 2 };

/** Knows the columns of a snapshot. */
const snapshots = createWriter("", "");
const HEADER = toCsvLine(snapshots.buildHeaders());
/**
 * Relies on blockToRecord giving its values in the order of buildHeaders, as the header line is
 * made apart from the rows.
 */
const toRow = (block: CsvBlock) => toCsvLine(Object.values(snapshots.blockToRecord(block)));

/**
 * The vault is already connected when it is returned, and nothing here closes it, so that is left
 * to the caller.
 */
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
  // The database file has to exist with its schema before the client connects to it.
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
  const source = new GrowingSource();
  // Starts smaller to leave room for the later growth. For a million blocks and 50 events the
  // divisor is 1.098, so the first event adds 910,747 blocks and the other 49 add about 0.2
  // percent each.
  source.grow(blockCount / (1 + ((eventCount - 1) * PER_THOUSAND.added) / 1000));
  await writeEvent(folder, datastore, { importType: "import", source });
  for (let event = 2; event <= eventCount; event += 1) {
    source.grow();
    // The source holds the changes of its newest event only, so each event must be written out
    // before the next call of grow.
    await writeEvent(folder, datastore, { importType: "update", source });
  }
  return datastore;
}

function addDatastore({ db }: WorkerDbClient, guid: string): number {
  // The data source may exist already. The next statement therefore looks up its id by name
  // instead of relying on this insert.
  db.run("INSERT INTO datasource (name, ctime, mtime) VALUES ('chatgpt', 0, 0) ON CONFLICT DO NOTHING");
  return Number(
    db.run(
      `INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource)
       SELECT ?, 'Chats', '', 'active', 0, 0, _id FROM datasource WHERE name = 'chatgpt'`,
      guid,
    ).lastInsertRowid,
  );
}

/** A chat export that grows from event to event. Its texts are made when they are written, never all at once. */
class GrowingSource {
  /**
   * A fixed seed makes the same blocks change in each run; only the GUIDs differ.
   */
  readonly #random = seededRandom(1);
  /** How often each block was modified. */
  readonly #versions: number[] = [];
  /**
   * Deleted blocks keep their place in the versions, so an index, and with it the uid of a block,
   * is never given out twice.
   */
  readonly #gone = new Set<number>();
  /** The rows of each conversation, which for most are the same after the next event. */
  readonly #conversations: Buffer[] = [];
  /**
   * What the newest event did to each block it touched. A block without an entry counts as
   * unchanged.
   */
  #fates = new Map<number, DiffType>();

  get snapshot(): readonly Buffer[] {
    return [Buffer.from(HEADER), ...this.#conversations];
  }

  /** The blocks that the newest event has changed. */
  get changed(): readonly number[] {
    return [...this.#fates.keys()];
  }

  /** Some blocks here and there change or go, and new ones follow at the end. */
  grow(addedCount = (this.#versions.length * PER_THOUSAND.added) / 1000): void {
    // Kept because the rows of the last event still carry its diff types.
    const earlier = this.#fates;
    this.#fates = new Map();
    // Runs before the additions, so a block cannot be added and modified in the same event.
    for (const index of this.#versions.keys()) this.#changeByChance(index);
    // A fraction is rounded up: 100 blocks give an addedCount of 0.2, and one block is added.
    for (let count = 0; count < addedCount; count += 1) {
      this.#fates.set(this.#versions.length, "added");
      this.#versions.push(0);
    }
    // A block modified in one event has to read as unchanged in the next, so its conversation is
    // written both times. If block 85 changes, conversation 2, which starts at block 80, is
    // renewed now and again after the next event.
    const touched = [...earlier.keys(), ...this.#fates.keys()];
    for (const place of new Set(touched.map((index) => Math.floor(index / BLOCKS_PER_CONVERSATION)))) {
      this.#conversations[place] = this.#writeConversation(place * BLOCKS_PER_CONVERSATION);
    }
  }

  /**
   * An arrow function, since writeChanges takes it off the object and passes it to map, where a
   * method would lose its this.
   */
  readonly toBlock = (index: number): CsvBlock => {
    const first = index - (index % BLOCKS_PER_CONVERSATION);
    const isRoot = index === first;
    const time = 1_600_000_000_000 + index * 1000;
    const type = isRoot ? "Conversation" : "Message";
    const properties = { role: index % 2 ? "user" : "assistant", model: "large" };
    const version = this.#versions[index]!;
    const content = textOf(index, version);
    const fate = this.#fates.get(index) ?? "unchanged";
    // A modified block has a version of at least 1, because the change itself raised it, so the
    // text before can be made again from the version below.
    const changes: PropertyChange[] =
      fate === "modified"
        ? [{ property: "content", oldValue: textOf(index, version - 1), newValue: content }]
        : [];
    return {
      source_uid: `chat-${index}`,
      content,
      ctime: time,
      mtime: time,
      sequence: index - first,
      structure_type: "sequence",
      container: isRoot ? null : `chat-${first}`,
      metadata: JSON.stringify({ version: 1, shape: ["communication"], entity: { type, properties } }),
      is_boundary: Number(isRoot),
      is_entry: Number(isRoot),
      diff_type: fate,
      changes: JSON.stringify(changes),
    };
  };

  #changeByChance(index: number): void {
    // One number is drawn for every block, even for those skipped below, so the sequence depends
    // only on how many blocks there are. Up to 1 means modified, above 1 and up to 1.2 deleted,
    // and anything higher leaves the block alone: 0.4 modifies, 1.1 deletes.
    const fate = this.#random() * 1000;
    if (fate > PER_THOUSAND.modified + PER_THOUSAND.deleted) return;
    // The root stays as it is because the other blocks of its conversation name it as their
    // container. A deleted block cannot change again.
    if (index % BLOCKS_PER_CONVERSATION === 0 || this.#gone.has(index)) return;
    if (fate > PER_THOUSAND.modified) {
      this.#fates.set(index, "deleted");
      this.#gone.add(index);
    } else {
      this.#fates.set(index, "modified");
      this.#versions[index]! += 1;
    }
  }

  #writeConversation(first: number): Buffer {
    // The last conversation may be shorter than 40 blocks. It is filled up by later events, whose
    // added blocks cause it to be written again.
    const end = Math.min(first + BLOCKS_PER_CONVERSATION, this.#versions.length);
    let rows = "";
    for (let index = first; index < end; index += 1) {
      if (!this.#gone.has(index)) rows += toRow(this.toBlock(index));
    }
    return Buffer.from(rows);
  }
}

/**
 * The text source calls whatever generator this variable holds at the moment, so textOf can reseed
 * it without building a new ZipfText.
 */
let random = seededRandom(0);
const zipfText = new ZipfText(() => random());

/** Always the same for the same version of a block. */
function textOf(index: number, version: number): string {
  // Block 3 in version 2 gets the seed 3002. Seeds stay distinct as long as no block reaches
  // version 1000.
  random = seededRandom(index * 1000 + version);
  return zipfText.words(40);
}

interface SourceEvent {
  readonly importType: "import" | "update";
  readonly source: GrowingSource;
}

async function writeEvent(
  folder: string,
  { vault, datastoreGuid, datastoreId }: PackagedDatastore,
  { importType, source }: SourceEvent,
): Promise<void> {
  const manager = new EventPackageManager(folder);
  const importId = randomUUID();
  // The package comes first, as it supplies the paths for both CSV files and the sequence number
  // that the vault records. The vault learns of the event only after the files are written and
  // committed, and the shared import id ties the two together.
  const event = await manager.createEventPackage(importId, {
    datastoreGuid,
    datasourceName: "chatgpt",
    importType,
  });
  await writeSnapshot(event.csvPath, source);
  await writeChanges(folder, event.diffCsvPath, source);
  const statistics = { datastore: {}, activity: {} };
  await manager.commitEventPackage(event, statistics as ImportStatistics);
  const eventId = await createEventRecord(vault, importType, importId);
  const eventSequence = event.metadata.sequence;
  const refs = { eventId, datastoreId, datastoreGuid, eventSequence, eventType: importType };
  const input = { datasourceName: "chatgpt", source: null };
  await recordTypedEvent(vault, { importId, refs, executionContext: {}, input }, statistics);
}

async function writeSnapshot(path: string, { snapshot }: GrowingSource): Promise<void> {
  // The handle is closed when the function ends, also if writing fails.
  await using file = await open(path, "w");
  await file.writev(snapshot);
}

async function writeChanges(
  folder: string,
  path: string,
  { changed, toBlock }: GrowingSource,
): Promise<void> {
  const writer = createWriter(folder, path, {
    streaming: true,
    includeIdentityColumns: true,
    schemaComment: BLOCKS_DIFF_CSV_SCHEMA_COMMENT,
  });
  await writer.initialize();
  // 2,500 changes are written as pages of 1000, 1000 and 500. In the first event every block
  // counts as changed.
  for (let start = 0; start < changed.length; start += PAGE_ROWS) {
    await writer.writeBlocks(changed.slice(start, start + PAGE_ROWS).map(toBlock));
  }
  await writer.close();
}

function createWriter(folder: string, outputPath: string, columns: Partial<CsvWriterConfig> = {}): CsvWriter {
  const executionContext = {
    userId: "ann",
    vaultId: "vault-1",
    vaultPath: folder,
    dbPath: "",
    tempDir: folder,
    readablePaths: [folder],
    writablePaths: [folder],
    importSourcePath: "",
    externalResourcesPath: "",
  };
  // The given columns may override includeDiff, but not the file access or the output path, which
  // are set after them.
  return new CsvWriter({
    includeDiff: true,
    ...columns,
    fsApi: new WorkerFsApi({ executionContext }),
    outputPath,
  });
}
