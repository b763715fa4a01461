import { RECOMMENDED_BATCH_SIZE } from "../../../libs/pages.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { DiffType } from "../framework/write-block-row.ts";
import { REPAIR_ALONE } from "../pipeline/repairs/repair-mark.ts";
import type { CsvBlock } from "./csv-writer.ts";

export const CSV_CHUNK_SIZE = RECOMMENDED_BATCH_SIZE;

export interface BlockChunk {
  readonly blocks: readonly (CsvBlock & { readonly diff_type: DiffType })[];
  /** The id of the last row. */
  readonly nextKey: number;
}

/**
 * Packages can't tell that a block has other dates or another name, nor that what holds it has. They say that it was
 * deleted, and another one was added.
 */
const IS_REPLACED = `(
  diff.diff_type = 'modified' AND instr(diff.changes, '"property":"ctime"') > 0 OR diff.source_uid IN (
    SELECT source_uid FROM previous_state WHERE previous_uid IS NOT NULL
    UNION ALL SELECT source_uid FROM previous_state WHERE previous_container IS NOT NULL))`;

// The rows in the vault are always those that the import found there, whatever the changes are counted from. They tell
// readers which deleted block lives on in an added one.
const CREATE_ROWS_OF_EVENT = `
  CREATE TEMP TABLE IF NOT EXISTS rows_of_event (
    new_id INTEGER PRIMARY KEY, diff_id INTEGER, vault_id INTEGER, is_replaced INTEGER
  )`;
const INSERT_ROWS_OF_EVENT = `
  INSERT INTO rows_of_event
  SELECT new.id, diff.rowid, vault.id, ${IS_REPLACED}
  FROM diff_result AS diff NOT INDEXED
  CROSS JOIN new_state AS new ON new.source_uid = diff.source_uid
  LEFT JOIN main.previous_state AS vault
    ON vault.source_uid = diff.source_uid AND (diff.diff_type <> 'added' OR vault.previous_uid IS NOT NULL)
  WHERE EXISTS (SELECT 1 FROM hierarchy WHERE hierarchy.source_uid = diff.source_uid)
  ORDER BY new.id`;

const SELECT_BLOCKS = `
  SELECT new.id, new.source_uid, new.content, new.ctime, new.mtime, new.structure_type, new.container, new.sequence,
    new.additional_dates, new.metadata, new.is_boundary, new.is_entry,
    iif(is_replaced, 'added', diff.diff_type) AS diff_type,
    iif(is_replaced, ${REPAIR_ALONE}, diff.changes) AS changes, vault.block_primary_key, vault.block_root_id
  FROM rows_of_event
  CROSS JOIN new_state AS new ON new.id = new_id
  CROSS JOIN diff_result AS diff ON diff.rowid = diff_id
  LEFT JOIN main.previous_state AS vault ON vault.id = vault_id
  WHERE new_id > ? ORDER BY new_id LIMIT ?`;

const CREATE_DELETED_OF_EVENT =
  "CREATE TEMP TABLE IF NOT EXISTS deleted_of_event (old_id INTEGER PRIMARY KEY)";
const INSERT_DELETED_OF_EVENT = `
  INSERT INTO deleted_of_event
  SELECT old.id FROM diff_result AS diff CROSS JOIN previous_state AS old ON old.source_uid = diff.source_uid
  WHERE diff.diff_type = 'deleted' OR ${IS_REPLACED}
  ORDER BY old.id`;

const SELECT_DELETED_BLOCKS = `
  SELECT old.id, coalesce(old.previous_uid, old.source_uid) AS source_uid, old.content, old.ctime, old.mtime,
    old.structure_type, coalesce(old.previous_container, old.container) AS container, old.sequence,
    old.additional_dates, old.metadata, old.is_boundary, old.is_entry,
    'deleted' AS diff_type, ${REPAIR_ALONE} AS changes, vault.block_primary_key, vault.block_root_id
  FROM deleted_of_event
  CROSS JOIN previous_state AS old ON old.id = old_id
  LEFT JOIN diff_result AS diff ON diff.source_uid = old.source_uid
  LEFT JOIN main.previous_state AS vault ON vault.id = iif(old.previous_uid IS NOT NULL,
    (SELECT id FROM main.previous_state WHERE source_uid = old.source_uid),
    coalesce(
      (SELECT id FROM main.previous_state WHERE previous_uid = old.source_uid),
      (SELECT id FROM main.previous_state WHERE source_uid = old.source_uid AND previous_uid IS NULL)))
  WHERE old_id > ? ORDER BY old_id LIMIT ?`;

/**
 * Finds out which rows belong together, for `loadBlockChunk` and `loadDeletedBlockChunk`. Following the sorted
 * `diff_result`, that takes a fraction of the time that a million look-ups in the order of the blocks would.
 */
export function matchRowsOfEvent({ tempDb }: PipelineContext): void {
  tempDb.run(CREATE_ROWS_OF_EVENT);
  tempDb.run("DELETE FROM rows_of_event");
  tempDb.run(INSERT_ROWS_OF_EVENT);
  tempDb.run(CREATE_DELETED_OF_EVENT);
  tempDb.run("DELETE FROM deleted_of_event");
  tempDb.run(INSERT_DELETED_OF_EVENT);
}

/** The next blocks of a datastore as they are after the event. */
export function loadBlockChunk(context: PipelineContext, key: number, limit: number): BlockChunk {
  return loadChunk(SELECT_BLOCKS, context, key, limit);
}

/** The next blocks that the event deleted, as they were before. */
export function loadDeletedBlockChunk(context: PipelineContext, key: number, limit: number): BlockChunk {
  return loadChunk(SELECT_DELETED_BLOCKS, context, key, limit);
}

function loadChunk(sql: string, { tempDb }: PipelineContext, key: number, limit: number): BlockChunk {
  const blocks = tempDb.page<BlockChunk["blocks"][number] & { readonly id: number }>(sql, key, limit);
  return { blocks, nextKey: blocks.at(-1)?.id ?? key };
}
