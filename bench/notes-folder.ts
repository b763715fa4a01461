// A folder of Markdown notes, read by its importer. Beside it, on the same notes, the bare parts of that work: one parse
// of each text and an insert of the same rows. They take turns, so whatever else the machine does slows both.
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { fromMarkdown } from "mdast-util-from-markdown";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { gfm } from "micromark-extension-gfm";
import type { PluginInput } from "../src/main/features/import-v2/framework/plugin-context.ts";
import { TempDatabase } from "../src/main/features/import-v2/framework/temp-database.ts";
import type { TempDbBlock } from "../src/main/features/import-v2/framework/temp-db-block.ts";
import { MarkdownPluginV2 } from "../src/main/features/import-v2/plugins/markdown/markdown-plugin-v2.ts";
import { createImporterContext } from "./support/importer-context.ts";
import { openBareTable } from "./support/open-bare-table.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { writeNotes } from "./support/write-notes.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

const NOTES = Number(process.argv[2] ?? 20_000);
const MAX_RATIO = 2.5;

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

const folder = makeTemporaryFolder();
const notesFolder = join(folder, "notes");
// The notes are written before the clock starts, so making them isn't part of either time.
writeNotes(notesFolder, NOTES, new ZipfText(seededRandom(1)));
const tempDb = new TempDatabase({ importId: "bench", dbPath: join(folder, "import.db") });
await tempDb.initialize();
const bare = openBareTable(join(folder, "bare.db"));
const heapMiB: number[] = [];
/**
 * These three are changed by insertAndCatchUp and noteHeap during the import, and the times are
 * read only once it has ended.
 */
let notesSeen = 0;
let bareMs = 0;
let pausedMs = 0;

const startedAt = performance.now();
const { metadata } = await new MarkdownPluginV2().execute(
  { importInput: { source: { type: "directory", path: notesFolder } } } as PluginInput,
  createImporterContext(folder, insertAndCatchUp),
);
/**
 * The bare work and the heap readings happened inside the import, so their time is taken off what
 * the clock shows.
 */
const importerMs = performance.now() - startedAt - bareMs - pausedMs;
// The database files lie in the folder deleted below, so they are closed first.
await tempDb.close();
bare.close();
rmSync(folder, { recursive: true });

console.log(`${metadata.filesProcessed} notes, ${metadata.blockCount} blocks`);
console.log(`importer ${seconds(importerMs)}, bare parts ${seconds(bareMs)}`);
console.log(`ratio ${(importerMs / bareMs).toFixed(2)} (at most ${MAX_RATIO})`);
console.log(`heap after each tenth: ${heapMiB.join(", ")} MiB`);

/**
 * Takes the place of the importer's insert. The real insert stays outside the bare time and so
 * counts for the importer; then the same rows go into the bare table, and each note among them is
 * read and parsed once.
 */
async function insertAndCatchUp(rows: readonly TempDbBlock[]): Promise<void> {
  await tempDb.insertNewStateBlocksBatch(rows);
  const bareStartedAt = performance.now();
  bare.insertAll(rows);
  // A row without a container stands for a whole note, and its source_uid is used as the path
  // relative to the notes folder. Rows inside a note are inserted but cause no further parse.
  const notes = rows.filter(({ container }) => container === null);
  for (const { source_uid: path } of notes) {
    const extensions = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };
    fromMarkdown(readFileSync(join(notesFolder, path), "utf8"), extensions);
  }
  const bareEndedAt = performance.now();
  bareMs += bareEndedAt - bareStartedAt;
  // This stands between the two clock readings of the pause, so the garbage collection counts for
  // neither side.
  noteHeap(notes.length);
  pausedMs += performance.now() - bareEndedAt;
}

function noteHeap(newNotes: number): void {
  const before = notesSeen;
  notesSeen += newNotes;
  // Compares the tenths before and after the batch, because a batch rarely ends exactly on one.
  // With 20,000 notes, going from 1,900 to 2,100 moves from 0 to 1 and takes a reading. A batch
  // that passes several tenths still gives only one.
  if (Math.floor((notesSeen * 10) / NOTES) === Math.floor((before * 10) / NOTES)) return;
  // Without a collection first, the number would include garbage and depend on when the engine
  // last cleaned up.
  collectGarbage();
  heapMiB.push(Math.round(process.memoryUsage().heapUsed / 2 ** 20));
}

function seconds(ms: number): string {
  return `${(ms / 1000).toFixed(1)} s`;
}
