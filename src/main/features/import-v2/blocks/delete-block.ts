import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { type BlockSnapshot, takeBlockSnapshot } from "./block-snapshot.ts";
import { repairStaleRootPointer } from "./repair-stale-root-pointer.ts";
import { recordEffect, type WriteContext } from "./write-context.ts";

/**
 * Where the metadata of a kept tag tells the numbers of the blocks that had it, as several in turn may have borne the same
 * name. Earlier versions have kept the name alone.
 */
export const FORMER_BLOCKS = "$.formerBlocks";

const SQLITE_IN_CHUNK_SIZE = 500;
const DELETED_TOGETHER = 50;

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.block-writer");

/**
 * Deletes a block with everything below it and tells how many rows that were. It refuses when this write has put
 * something there that is to stay.
 */
export function deleteBlock(context: WriteContext, row: WriteBlockRow): number {
  const { vault, touched } = context;
  const rowId = row.block_primary_key;
  if (rowId === undefined) {
    throw new Error(`Cannot delete block without block_primary_key: ${row.source_uid}`);
  }
  const doomed = computeCascadeClosure(vault, rowId);
  if (doomed.length === 0) return 0;
  const kept = doomed.filter((id) => id !== rowId && touched.has(id));
  if (kept.length > 0) {
    throw new Error(
      `BlockWriter cascade guard: deleting block "${row.source_uid}" (_id=${rowId}) would cascade-delete ${kept.length} block(s) inserted/updated in this batch (first _id=${kept[0]}). The diff kept those rows, so destroying them indicates hierarchy corruption (e.g. stale root_id). Aborting transaction without applying any writes.`,
    );
  }
  saveFromCascade(context, row, doomed);
  if (context.journal) {
    recordCascadeVictimEffects(context, rowId, doomed);
    recordDeletion(context, { ...takeBlockSnapshot(vault, rowId), container: row.container });
  }
  captureTagTombstones(context, doomed);
  deleteFromBottomUp(vault, doomed);
  return doomed.length;
}

/**
 * The block and everything below it, from the top down. With `includeRootIdEdge` also what the database would take
 * along because it names one of them as its root.
 */
export function computeCascadeClosure(
  vault: QueryConnection,
  rowId: number,
  { includeRootIdEdge = false } = {},
): number[] {
  const alsoByRoot = "UNION SELECT block._id FROM closure JOIN block ON block.root_id = closure._id";
  const members = vault.all<{ _id: number }>(
    `WITH RECURSIVE closure(_id) AS (
       SELECT _id FROM block WHERE _id = ?
       UNION SELECT block._id FROM closure JOIN block ON block.container = closure._id
       ${includeRootIdEdge ? alsoByRoot : ""}
     ) SELECT _id FROM closure`,
    rowId,
  );
  return members.map(({ _id }) => _id);
}

/** Blocks outside the doomed tree that wrongly name one of its blocks as their root get the right one. */
function saveFromCascade(context: WriteContext, row: WriteBlockRow, doomed: readonly number[]): void {
  const rowId = doomed[0]!;
  const reachable = computeCascadeClosure(context.vault, rowId, { includeRootIdEdge: true });
  if (reachable.length === doomed.length) return;
  const attached = new Set(doomed);
  const strays = reachable.filter((id) => !attached.has(id));
  const repaired = strays.filter((id) => repairStaleRootPointer(context, id));
  log.warn("Repaired stale root_id pointers left by pre-fix syncs", {
    repairedCount: repaired.length,
    rederivedCount: strays.length,
    deletedSourceUid: row.source_uid,
    deletedRowId: rowId,
  });
}

// The deepest come first: undone in reverse, each block finds its container in place.
function recordCascadeVictimEffects(context: WriteContext, rowId: number, doomed: readonly number[]): void {
  for (const id of doomed.toReversed()) {
    if (id !== rowId) recordDeletion(context, takeBlockSnapshot(context.vault, id));
  }
}

function recordDeletion(context: WriteContext, block: BlockSnapshot): void {
  recordEffect(context, { effectType: "block_delete", targetId: block.source_uid, previousState: block });
}

// Left to the database's cascade, a deep tree takes many seconds; row by row, a wide one does.
function deleteFromBottomUp(vault: QueryConnection, rowIds: readonly number[]): void {
  for (const ids of chunksOf(rowIds.toReversed(), DELETED_TOGETHER)) {
    vault.run("DELETE FROM block WHERE _id IN (SELECT value FROM json_each(?))", JSON.stringify(ids));
  }
}

const CAPTURE_TAGS = `
  INSERT INTO block_tag_tombstone (datastore_id, block_source_uid, tag_id, added_at, source, metadata, tombstoned_at)
  SELECT ?, block.source_uid, link.tag_id, link.added_at, link.source,
    json_set(coalesce(link.metadata, '{}'), '${FORMER_BLOCKS}', json_array(block._id)), ?
  FROM json_each(?) AS doomed
  CROSS JOIN tag_item_block AS link ON link.block_id = doomed.value
  CROSS JOIN block ON block._id = link.block_id
  WHERE TRUE
  ON CONFLICT DO UPDATE SET metadata = json_insert(metadata, '${FORMER_BLOCKS}[#]', excluded.metadata ->> '${FORMER_BLOCKS}[0]')
    WHERE metadata ->> '${FORMER_BLOCKS}' IS NOT NULL`;

/** Keeps the tags of blocks that are about to go, in case that these ever come back. */
function captureTagTombstones({ vault, datastoreId }: WriteContext, rowIds: readonly number[]): void {
  const now = Date.now();
  for (const ids of chunksOf(rowIds, SQLITE_IN_CHUNK_SIZE)) {
    vault.run(CAPTURE_TAGS, datastoreId, now, JSON.stringify(ids));
  }
}
