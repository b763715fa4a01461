/*
 * Loads the blocks of one event chunk by chunk and streams them to CSV: one file with the full
 * state and, unless it is skipped, one with the changes. A single pass feeds both writers and
 * counts the stats; deleted blocks follow in a second pass that goes to the diff alone. Both
 * passes page by a growing key and end at the first empty chunk. The files are recorded as effects
 * after the writers have closed, so a failed write records neither.
 */
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { CsvWriter } from "./csv-writer.ts";
import { describeDiff } from "./diff-predecessor.ts";
import type { EventDiffStats } from "./event-package-metadata.ts";
import {
  CSV_CHUNK_SIZE,
  loadBlockChunk,
  loadDeletedBlockChunk,
  matchRowsOfEvent,
} from "./load-block-chunk.ts";

export interface EventPackageCsvs {
  readonly blockCount: number;
  readonly diffStats: EventDiffStats;
}

/**
 * Writes what a datastore holds after an event, and what the event changed. The predecessor is the event with which the
 * changes begin, unless that is simply the one before.
 */
export async function streamEventPackageCsvs(
  csvPath: string,
  diffCsvPath: string,
  context: PipelineContext,
  expectedBlocks?: number,
  skipDiff = false,
  predecessor?: number,
): Promise<EventPackageCsvs> {
  // An undefined diff is how the skip travels on: no second writer is made, no deleted blocks are
  // read, and `deleted` stays 0.
  const diff = skipDiff ? undefined : { path: diffCsvPath, schemaComment: describeDiff(predecessor) };
  const diffStats = await writeCsvs(csvPath, diff, context, expectedBlocks);
  const { totalBlocks } = diffStats;
  const changedBlockCount = diffStats.added + diffStats.modified + diffStats.deleted;
  recordFile(context, csvPath, { type: "blocks_csv", blockCount: totalBlocks });
  if (!skipDiff) recordFile(context, diffCsvPath, { type: "diff_csv", changedBlockCount });
  context.logger.info("CSV files written using streaming", {
    csvPath,
    diffCsvPath: skipDiff ? null : diffCsvPath,
    totalBlocks,
    changedBlockCount,
  });
  return { blockCount: totalBlocks, diffStats };
}

async function writeCsvs(
  csvPath: string,
  diff: { readonly path: string; readonly schemaComment: string } | undefined,
  context: PipelineContext,
  expectedBlocks: number | undefined,
): Promise<EventDiffStats> {
  const { fsApi } = context;
  const shared = { fsApi, streaming: true, includeDiff: true };
  const fullWriter = new CsvWriter({ ...shared, outputPath: csvPath });
  const diffWriter =
    diff &&
    new CsvWriter({
      ...shared,
      outputPath: diff.path,
      diffOnly: true,
      includeIdentityColumns: true,
      schemaComment: diff.schemaComment,
    });
  try {
    await fullWriter.initialize();
    await diffWriter?.initialize();
    const stats = await writeBlocksOfEvent(context, fullWriter, diffWriter, expectedBlocks);
    // The full file is finished before the deleted blocks are read, since none of them belongs in
    // it.
    await fullWriter.close();
    if (diffWriter) {
      // Fills in the one count that the main loop leaves at 0.
      stats.deleted = await streamDeletedBlocksToDiffCsv(context, diffWriter);
      await diffWriter.close();
    }
    return stats;
  } catch (error) {
    // A failure can come at any step, so `abort` has to bear a writer that was not initialized yet
    // or, for the full file, one that is closed already.
    fullWriter.abort();
    diffWriter?.abort();
    throw error;
  }
}

async function writeBlocksOfEvent(
  context: PipelineContext,
  fullWriter: CsvWriter,
  diffWriter: CsvWriter | undefined,
  expectedBlocks: number | undefined,
) {
  const stats = { totalBlocks: 0, added: 0, modified: 0, deleted: 0, unchanged: 0 };
  matchRowsOfEvent(context);
  let key = 0;
  while (true) {
    const { blocks, nextKey } = loadBlockChunk(context, key, CSV_CHUNK_SIZE);
    if (blocks.length === 0) return stats;
    // Looked for before the chunk is written, so that no row of a chunk with a deleted block
    // reaches either file.
    const deleted = blocks.find((block) => block.diff_type === "deleted");
    if (deleted) {
      throw new Error(
        `[EventPackageCsvWriter] Invariant violation: deleted block source_uid=${deleted.source_uid} ` +
          "reached the main CSV loop via new_state — deleted rows must not enter blocks.csv",
      );
    }
    // Both writers get the same chunk, and the next one is loaded when both are done. Without a
    // diff the second entry is undefined, which `Promise.all` accepts.
    await Promise.all([fullWriter.writeBlocks(blocks), diffWriter?.writeBlocks(blocks)]);
    // The diff types double as the names of the counters. A new type needs its own counter in
    // `stats`, or its sum becomes NaN.
    for (const { diff_type } of blocks) stats[diff_type] += 1;
    stats.totalBlocks += blocks.length;
    reportProgress(context, stats.totalBlocks, expectedBlocks);
    // A key that stands still would load the same chunk forever. The empty chunk has returned
    // above, so its key doesn't matter.
    if (nextKey <= key) throw new Error("[EventPackageCsvWriter] Block CSV keyset did not advance");
    key = nextKey;
  }
}

/** Appends the blocks that the event deleted, as they were before, and tells how many. */
export async function streamDeletedBlocksToDiffCsv(
  context: PipelineContext,
  diffWriter: CsvWriter,
): Promise<number> {
  // Starts from 0 again: the key of the main loop is not carried over.
  let key = 0;
  let count = 0;
  while (true) {
    const { blocks, nextKey } = loadDeletedBlockChunk(context, key, CSV_CHUNK_SIZE);
    if (blocks.length === 0) return count;
    await diffWriter.writeBlocks(blocks);
    count += blocks.length;
    if (nextKey <= key) {
      throw new Error("[EventPackageCsvWriter] Deleted-block CSV keyset did not advance");
    }
    key = nextKey;
  }
}

/** The files take the stage from 30 to 55 percent. */
function reportProgress(context: PipelineContext, written: number, expected = 0): void {
  if (expected > 0) {
    // With 400 blocks expected and 100 written, 25 * 100 / 400 is 6.25, which makes 36 percent.
    const percent = 30 + Math.round((25 * written) / expected);
    context.emitProgress(percent, `Writing blocks: ${written}/${expected}`);
  } else {
    // Without an expected count, 10,000 blocks stand for the whole stage: 2,000 written give 35
    // percent, and from 10,000 on it stays at 55.
    const percent = 30 + Math.min(25, Math.floor((25 * written) / 10_000));
    context.emitProgress(percent, `Writing blocks: ${written} processed`);
  }
}

function recordFile({ tempDb }: PipelineContext, path: string, details: Record<string, unknown>): void {
  tempDb.recordEffectSync({
    effectType: "file_create",
    targetId: path,
    filePath: path,
    newState: { path, ...details },
  });
}
