// A million small blocks of a new datastore: written by an import's block writer, and by a bare loop that inserts the
// same rows into a vault of its own. They take turns page by page, so whatever else the machine does slows both.
import { rmSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import Database from "better-sqlite3";
import { setUpConnection } from "../src/main/database/connection/set-up-connection.ts";
import { WorkerDbClient } from "../src/main/database/worker/worker-db-client.ts";
import { BlockWriter } from "../src/main/features/import-v2/blocks/block-writer.ts";
import type { WriteBlockRow } from "../src/main/features/import-v2/framework/write-block-row.ts";
import { createFilledVault } from "./support/million-blocks.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const MAX_RATIO = 1.5;
const PAGE_ROWS = 500;
const DATASTORE = 1;
const TIME = Date.UTC(2025, 0, 1);

// Folders of 50 notes, each of about 20 paragraphs.
const NOTES_PER_FOLDER = 50;
const PARAGRAPHS_PER_NOTE = 20;
const NOTES = Math.ceil(BLOCKS / (PARAGRAPHS_PER_NOTE + 1));
const FOLDERS = Math.ceil(NOTES / NOTES_PER_FOLDER);
const LEVEL_SIZES = [0, FOLDERS, NOTES, BLOCKS - NOTES - FOLDERS];

const random = seededRandom(1);
const text = new ZipfText(random);
const TEXTS = Array.from({ length: 50_000 }, () => text.words(1 + Math.floor(random() * 15)));

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

const folder = makeTemporaryFolder();
const bare = openBareVault();
const dbClient = await openVaultOfWriter();
const heapMiB: number[] = [];
let blocksMade = 0;
let bareMs = 0;
let sourceMs = 0;

const writer = new BlockWriter({
  dbClient,
  datastoreId: DATASTORE,
  batchSize: 100,
  existingMappings: [],
  transactionMode: "per-batch",
});
const startedAt = performance.now();
const { written } = writer.writeBlocksByLevel({
  maxLevel: 3,
  totalBlockCount: BLOCKS,
  getBlocksForLevel: writeBareAndYieldPages,
  getDeletesForLevel: () => [],
});
const writerMs = performance.now() - startedAt - bareMs - sourceMs;
await dbClient.close();
bare.close();
rmSync(folder, { recursive: true });

console.log(`${written} blocks: ${seconds(writerMs)}, bare ${seconds(bareMs)}`);
console.log(`ratio ${(writerMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
console.log(`heap after each tenth: ${heapMiB.join(", ")} MiB`);

function* writeBareAndYieldPages(level: number): Generator<WriteBlockRow[]> {
  const size = LEVEL_SIZES[level] ?? 0;
  for (let start = 0; start < size; start += PAGE_ROWS) {
    const pageStartedAt = performance.now();
    const length = Math.min(PAGE_ROWS, size - start);
    const page = Array.from({ length }, (_, index) => makeBlock(level, start + index));
    const rows = page.map((block, index) => toBareRow(block, start + index));
    noteHeap(rows.length);
    const bareStartedAt = performance.now();
    bare.insertAll(rows);
    const bareEndedAt = performance.now();
    sourceMs += bareStartedAt - pageStartedAt;
    bareMs += bareEndedAt - bareStartedAt;
    yield page;
  }
}

function makeBlock(level: number, index: number): WriteBlockRow {
  const content = TEXTS[index % TEXTS.length]!;
  const ancestors = ancestorsOf(level, index).map((ancestor, depth) => uidOf(depth + 1, ancestor));
  const isNote = level === 2;
  const metadata = isNote
    ? { version: 1, entity: { type: "Note", properties: { title: content } } }
    : { version: 1 };
  const marks = index % 4 === 0 ? [{ id: "m1", type: "bold", range: "[1..4)", attributes: {} }] : [];
  const blocks = [{ id: "b1", type: "paragraph", parents: [], selfClosing: false, attributes: {} }];
  return {
    id: 0,
    source_uid: uidOf(level, index),
    content,
    ctime: TIME,
    mtime: TIME + index,
    structure_type: "sequence",
    is_boundary: level < 3,
    is_entry: isNote,
    sequence: index,
    annotations_text: "",
    annotations_blocks: "[]",
    annotations_marks: "[]",
    container: ancestors.at(-1) ?? null,
    id_path: ancestors,
    level,
    diff_type: "added",
    changes: [],
    additional_dates: isNote ? JSON.stringify({ edited: TIME }) : "{}",
    metadata: JSON.stringify(metadata),
    offset_content: { text: `\uFFFC${content}`, blocks, marks },
  };
}

/** The positions of a block's ancestors on their levels, from the top down. */
function ancestorsOf(level: number, index: number): number[] {
  if (level === 1) return [];
  const parent = level === 2 ? Math.floor(index / NOTES_PER_FOLDER) : index % NOTES;
  return [...ancestorsOf(level - 1, parent), parent];
}

function uidOf(level: number, index: number): string {
  return `import-source-level-${level}-${index}`;
}

interface BareRow {
  readonly block: readonly unknown[];
  readonly isBold: boolean;
  readonly date: number | undefined;
}

function toBareRow(block: WriteBlockRow, index: number): BareRow {
  const ancestors = ancestorsOf(block.level, index).map((ancestor, depth) => rowIdOf(depth + 1, ancestor));
  const { text: annotated, blocks, marks } = block.offset_content!;
  const isNote = block.level === 2;
  return {
    block: [
      block.source_uid,
      block.content,
      isNote ? block.content : "",
      block.sequence,
      block.ctime,
      block.mtime,
      DATASTORE,
      block.structure_type,
      Number(block.is_boundary),
      Number(block.is_entry),
      ancestors.at(-1) ?? null,
      ancestors[0] ?? null,
      annotated,
      JSON.stringify(blocks),
      JSON.stringify(marks),
      JSON.stringify(block.id_path),
      block.metadata,
    ],
    isBold: marks.length > 0,
    date: isNote ? TIME : undefined,
  };
}

function rowIdOf(level: number, index: number): number {
  const above = LEVEL_SIZES.slice(0, level).reduce((sum, size) => sum + size, 0);
  return bare.firstRowId + above + index;
}

function openBareVault() {
  const path = join(folder, "bare.db");
  createFilledVault(path, 0);
  const vault = new Database(path);
  setUpConnection(vault);
  vault.exec(`
    INSERT INTO annotation_block_types (_id, type) VALUES (1, 'paragraph');
    INSERT INTO annotation_mark_types (_id, type) VALUES (1, 'bold');
    INSERT OR IGNORE INTO block_date_types (_id, type) VALUES (1, 'edited')`);
  const insertBlock = vault.prepare(
    `INSERT INTO block (source_uid, content, property_text, sequence, ctime, mtime, datastore, structure_type,
       is_boundary, is_entry, container, root_id, annotations_text, annotations_blocks, annotations_marks, id_path,
       metadata)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const insertBlockType = vault.prepare("INSERT INTO annotation_block_index (block, type) VALUES (?, 1)");
  const insertMarkType = vault.prepare("INSERT INTO annotation_mark_index (block, type) VALUES (?, 1)");
  const insertDate = vault.prepare("INSERT INTO block_dates (block, type, date_value) VALUES (?, 1, ?)");
  return {
    firstRowId: vault.prepare<[], number>("SELECT coalesce(max(_id), 0) + 1 FROM block").pluck().get()!,
    insertAll: vault.transaction((rows: readonly BareRow[]) => {
      for (const { block, isBold, date } of rows) {
        const { lastInsertRowid } = insertBlock.run(...block);
        insertBlockType.run(lastInsertRowid);
        if (isBold) insertMarkType.run(lastInsertRowid);
        if (date !== undefined) insertDate.run(lastInsertRowid, date);
      }
    }),
    close: () => vault.close(),
  };
}

async function openVaultOfWriter(): Promise<WorkerDbClient> {
  const dbPath = join(folder, "written.db");
  createFilledVault(dbPath, 0);
  const client = new WorkerDbClient({ dbPath });
  await client.connect();
  return client;
}

function noteHeap(newBlocks: number): void {
  const tenth = BLOCKS / 10;
  if (Math.floor((blocksMade + newBlocks) / tenth) > Math.floor(blocksMade / tenth)) {
    collectGarbage();
    heapMiB.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
  }
  blocksMade += newBlocks;
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
