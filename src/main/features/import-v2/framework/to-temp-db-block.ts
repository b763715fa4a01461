import type { PluginBlockOutput } from "./plugin-block-output.ts";
import type { TempDbBlock } from "./temp-db-block.ts";

const METADATA_VERSION = 1;

/**
 * The block as a row for the temporary database of its import. An importer never changes from this to that of `shared/`, or
 * each of its blocks counts as changed.
 */
export function toTempDbBlock(block: PluginBlockOutput): TempDbBlock {
  return toTempDbRow(block, JSON.stringify({ version: METADATA_VERSION, ...block.metadata }));
}

/** The same with metadata that are a text already. */
export function toTempDbRow(block: PluginBlockOutput, metadata: string): TempDbBlock {
  // A copy: once V8 has met a whole batch of waiting rows, it takes what a plain literal makes for long-lived, and keeps
  // all later rows with their texts until the memory is full.
  return { ...describeRow(block), metadata };
}

const describeRow = (block: PluginBlockOutput) => ({
  id: 0,
  source_uid: block.source_uid,
  content: block.content,
  ctime: toEpochMs(block.ctime),
  mtime: toEpochMs(block.mtime),
  structure_type: block.structure_type,
  is_boundary: block.is_boundary,
  is_entry: block.is_entry,
  container: block.container,
  sequence: block.sequence,
  annotations_text: "",
  annotations_blocks: "[]",
  annotations_marks: "[]",
  additional_dates: block.additional_dates ? datesToJson(block.additional_dates) : "{}",
});

function datesToJson(dates: Readonly<Record<string, Date>>): string {
  return JSON.stringify(
    Object.fromEntries(Object.entries(dates).map(([name, date]) => [name, toEpochMs(date)])),
  );
}

function toEpochMs(date: Date): number {
  const time = date.getTime();
  return Number.isFinite(time) ? time : 0;
}
