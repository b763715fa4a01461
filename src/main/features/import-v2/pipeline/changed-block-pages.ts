import { RECOMMENDED_BATCH_SIZE } from "../../../libs/pages.ts";
import type { ExistingMapping } from "../blocks/block-writer-config.ts";
import type { Renaming } from "../blocks/rename-blocks.ts";
import type { OffsetContent } from "../framework/offset-content.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import type { DiffType, WriteBlockRow } from "../framework/write-block-row.ts";

// The block writer reads these pages inside its transactions on the vault, so they can't wait for anything.

/** A block of the temporary database with what the stages found out about it. */
export interface JoinedBlockRow
  extends Pick<
    WriteBlockRow,
    "source_uid" | "content" | "ctime" | "mtime" | "structure_type" | "container" | "sequence"
  > {
  readonly additional_dates?: string | null;
  readonly metadata?: string | null;
  readonly is_boundary?: number | boolean | null;
  readonly is_entry?: number | boolean | null;
  readonly diff_type: DiffType;
  readonly changes?: string | null;
  readonly level?: number | null;
  readonly id_path?: string | null;
  readonly offset_content?: string | null;
  readonly block_primary_key?: number | null;
  readonly block_root_id?: number | null;
}

type KeyedRow = JoinedBlockRow & { readonly key_sequence: number; readonly key_id: number };

const NEW_BLOCK = `
  new.source_uid, new.content, new.ctime, new.mtime, new.structure_type, new.container, new.sequence,
  new.additional_dates, new.metadata, new.is_boundary, new.is_entry, diff.diff_type, diff.changes,
  parsed.offset_content, old.block_root_id, coalesce(old.block_primary_key,
    (SELECT min(row_id) FROM former_row WHERE former_row.source_uid = new.source_uid)) AS block_primary_key`;

// Each join order is fixed. Among many changes, the order of the blocks finds the next page without sorting them all
// anew; but to find a few changes among a million blocks, it would hold up everybody who waits for the vault.
const MANY_CHANGES = 1000;

// The blocks themselves are joined last: their texts, which can be large, must not be sorted, nor read beyond the page.
const selectLevelPage = (hasManyChanges: boolean) => `
  SELECT ${NEW_BLOCK}, place.level, place.id_path, place.key_sequence, place.key_id
  FROM (
    SELECT place.source_uid, place.level, place.idPath AS id_path, diff.rowid AS diff_id,
      place.sequence AS key_sequence, place.new_state_id AS key_id
    FROM ${
      hasManyChanges
        ? "hierarchy AS place INDEXED BY idx_hierarchy_level_sequence_id CROSS JOIN diff_result AS diff"
        : "diff_result AS diff INDEXED BY idx_diff_result_type_source_uid CROSS JOIN hierarchy AS place"
    } ON diff.source_uid = place.source_uid
    WHERE diff.diff_type IN ('added', 'modified')
      AND place.level = ? AND (place.sequence, place.new_state_id) > (?, ?)
    ORDER BY place.sequence, place.new_state_id LIMIT ?
  ) AS place
  CROSS JOIN diff_result AS diff ON diff.rowid = place.diff_id
  CROSS JOIN new_state AS new ON new.id = place.key_id
  LEFT JOIN parsed ON parsed.source_uid = place.source_uid
  LEFT JOIN previous_state AS old ON old.source_uid = place.source_uid`;

const selectDeletedPage = (hasManyChanges: boolean) => `
  SELECT old.source_uid, old.content, old.ctime, old.mtime, old.structure_type, old.container, old.sequence,
    'deleted' AS diff_type, place.level, place.idPath AS id_path, old.block_primary_key, old.block_root_id,
    old.sequence AS key_sequence, old.id AS key_id
  FROM (
    SELECT old.id FROM ${
      hasManyChanges
        ? "previous_state AS old INDEXED BY idx_prev_state_sequence_id CROSS JOIN diff_result AS diff"
        : "diff_result AS diff INDEXED BY idx_diff_result_type_source_uid CROSS JOIN previous_state AS old"
    } ON diff.source_uid = old.source_uid
    WHERE diff.diff_type = 'deleted' AND (old.sequence, old.id) > (?, ?)
    ORDER BY old.sequence, old.id LIMIT ?
  ) AS gone
  CROSS JOIN previous_state AS old ON old.id = gone.id
  LEFT JOIN hierarchy AS place ON place.source_uid = old.source_uid`;

const selectContainerPage = (hasManyChanges: boolean) => `
  SELECT old.id, old.source_uid AS sourceUid, old.block_primary_key AS rowId, old.block_root_id AS rootId
  FROM previous_state AS old
  WHERE old.id > ? AND ${
    hasManyChanges
      ? `EXISTS (
          SELECT 1 FROM new_state AS child INDEXED BY idx_new_state_container_id
          CROSS JOIN diff_result AS diff ON diff.source_uid = child.source_uid
          WHERE child.container = old.source_uid AND diff.diff_type IN ('added', 'modified'))`
      : `old.source_uid IN (
          SELECT child.container FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
          CROSS JOIN new_state AS child ON child.source_uid = diff.source_uid
          WHERE diff.diff_type IN ('added', 'modified'))`
  }
  ORDER BY old.id LIMIT ?`;

const SELECT_REPARSED_PAGE = `
  SELECT ${NEW_BLOCK}, place.level
  FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
  CROSS JOIN hierarchy AS place ON place.source_uid = diff.source_uid
  CROSS JOIN new_state AS new ON new.id = place.new_state_id
  LEFT JOIN parsed ON parsed.source_uid = diff.source_uid
  LEFT JOIN previous_state AS old ON old.source_uid = diff.source_uid
  WHERE diff.diff_type = 'modified' AND diff.source_uid > ?
  ORDER BY diff.source_uid LIMIT ?`;

/** The blocks of the vault on which added and modified blocks hang. */
export function* loadExistingContainerMappings(
  { tempDb }: PipelineContext,
  pageSize = RECOMMENDED_BATCH_SIZE,
): Generator<ExistingMapping[]> {
  const sql = selectContainerPage(hasManyChanges(tempDb));
  let lastId = 0;
  while (true) {
    const page = tempDb.page<ExistingMapping & { readonly id: number }>(sql, lastId, pageSize);
    const last = page.at(-1);
    if (!last) return;
    lastId = last.id;
    yield page.map(({ sourceUid, rowId, rootId }) => ({ sourceUid, rowId, rootId }));
  }
}

// What knows only the name may always have meant the entry that returns under it.
const SELECT_RENAMED_PAGE = `
  SELECT block_primary_key AS rowId, previous_uid AS oldUid, source_uid AS newUid,
    NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid) AS isGone
  FROM previous_state AS old
  WHERE previous_uid IS NOT NULL AND previous_uid > ? AND NOT (isGone AND EXISTS (
    SELECT 1 FROM former_row CROSS JOIN diff_result USING (source_uid)
    WHERE source_uid = previous_uid AND last_uid = previous_uid AND diff_type = 'added'))
  ORDER BY previous_uid LIMIT ?`;

export function hasRenamedBlocks({ tempDb }: PipelineContext): boolean {
  return tempDb.get(SELECT_RENAMED_PAGE, "", 1) !== undefined;
}

// The parts of an entry have nothing of their own that knows them by name.
const SELECT_RETURNING_PAGE = `
  SELECT row_id AS rowId, last_uid AS oldUid, source_uid AS newUid, FALSE AS isGone, TRUE AS isReturning
  FROM former_row CROSS JOIN diff_result USING (source_uid)
  WHERE diff_type = 'added' AND row_id > ?
    AND EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = former_row.source_uid AND is_entry)
  ORDER BY row_id LIMIT ?`;

/** The blocks that have another name in their source now, and entries that return to it. */
export function* loadRenamedBlocks(
  { tempDb }: PipelineContext,
  pageSize = RECOMMENDED_BATCH_SIZE,
): Generator<Renaming[]> {
  let lastUid = "";
  while (true) {
    const page = tempDb.page<Renaming>(SELECT_RENAMED_PAGE, lastUid, pageSize);
    const last = page.at(-1);
    if (!last) break;
    lastUid = last.oldUid;
    yield page;
  }
  yield* loadReturningEntries(tempDb, pageSize);
}

function* loadReturningEntries(tempDb: TempDatabase, pageSize: number): Generator<Renaming[]> {
  let lastId = 0;
  while (true) {
    const page = tempDb.page<Renaming>(SELECT_RETURNING_PAGE, lastId, pageSize);
    const last = page.at(-1);
    if (!last) return;
    lastId = last.rowId;
    yield page;
  }
}

/** The added and modified blocks of a level, in the order of their siblings. */
export function loadBlocksForLevelPaginated(
  context: PipelineContext,
  level: number,
  pageSize = RECOMMENDED_BATCH_SIZE,
): Generator<WriteBlockRow[]> {
  return pagesBySequence(context, selectLevelPage, [level], pageSize);
}

/** A deleted block has no place among the new ones, so all of them are handed over as if they were roots. */
export function* loadDeletesForLevelPaginated(
  context: PipelineContext,
  level: number,
  pageSize = RECOMMENDED_BATCH_SIZE,
): Generator<WriteBlockRow[]> {
  if (level === 1) yield* pagesBySequence(context, selectDeletedPage, [], pageSize);
}

export function* loadReparsedBlocksPaginated(
  { tempDb, cancellationToken }: PipelineContext,
  pageSize = RECOMMENDED_BATCH_SIZE,
): Generator<WriteBlockRow[]> {
  let lastUid = "";
  while (true) {
    cancellationToken.throwIfCancelled();
    const page = tempDb.page<JoinedBlockRow>(SELECT_REPARSED_PAGE, lastUid, pageSize);
    const last = page.at(-1);
    if (!last) return;
    lastUid = last.source_uid;
    yield page.map(mapWriteBlockRow);
  }
}

/** What the block writer needs to know of a block. */
export function mapWriteBlockRow(row: JoinedBlockRow): WriteBlockRow {
  const { source_uid, content, ctime, mtime, structure_type, container, sequence, diff_type } = row;
  const { offset_content, block_primary_key, block_root_id } = row;
  return {
    id: 0,
    source_uid,
    content,
    ctime,
    mtime,
    structure_type,
    container,
    sequence,
    diff_type,
    annotations_text: "",
    annotations_blocks: "[]",
    annotations_marks: "[]",
    additional_dates: row.additional_dates ?? "{}",
    metadata: row.metadata ?? "{}",
    is_boundary: Number(row.is_boundary) === 1,
    is_entry: Number(row.is_entry) === 1,
    changes: diff_type === "deleted" ? [] : JSON.parse(row.changes ?? "[]"),
    level: row.level ?? 1,
    id_path: JSON.parse(row.id_path ?? "[]"),
    ...(offset_content && { offset_content: JSON.parse(offset_content) as OffsetContent }),
    ...(block_primary_key != null && { block_primary_key }),
    ...(block_root_id != null && { block_root_id }),
  };
}

function* pagesBySequence(
  { tempDb, cancellationToken }: PipelineContext,
  selectPage: (hasManyChanges: boolean) => string,
  args: readonly unknown[],
  pageSize: number,
): Generator<WriteBlockRow[]> {
  const sql = selectPage(hasManyChanges(tempDb));
  let cursor = [Number.MIN_SAFE_INTEGER, 0];
  while (true) {
    cancellationToken.throwIfCancelled();
    const page = tempDb.page<KeyedRow>(sql, ...args, ...cursor, pageSize);
    const last = page.at(-1);
    if (!last) return;
    cursor = [last.key_sequence, last.key_id];
    yield page.map(mapWriteBlockRow);
  }
}

function hasManyChanges(tempDb: TempDatabase): boolean {
  const sql = `SELECT 1 FROM diff_result WHERE diff_type IN ('added', 'modified', 'deleted')
    LIMIT 1 OFFSET ${MANY_CHANGES}`;
  return tempDb.get(sql) !== undefined;
}
