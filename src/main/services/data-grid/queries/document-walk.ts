import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DEEP_BLOCK_CONDITION, DEEP_BLOCK_LEVEL } from "../../../database/vault/schema/vault-indexes.ts";
import { countRows } from "./count-rows.ts";
import { readIdsAround } from "./read-ids-around.ts";
import { readSummary } from "./read-summary.ts";

/** Which blocks belong to a document. */
export interface DocumentWalk {
  readonly rootId: number;
  readonly maxDepth: number;
  /** What lies below further boundaries is left out. */
  readonly isBounded: boolean;
}

interface WalkStep {
  /** Selects the blocks to begin with: their id, depth, container and sequence. */
  readonly start?: RawBuilder<unknown>;
  /** What a child must be like to be visited. */
  readonly childCondition?: RawBuilder<unknown>;
  readonly end?: RawBuilder<unknown>;
}

interface PageRange {
  readonly limit: number;
  readonly offset: number;
}

interface LineBlock {
  readonly _id: number;
  readonly container: number | null;
  readonly sequence: number;
  readonly is_boundary: number;
}

// From here on it is quicker to keep all siblings in memory than to look for each when its turn comes.
const FAR_OFFSET = 20_000;
const CHILDREN = sql`block AS child INDEXED BY idx_block_container_sequence`;

/** Defines `descendants`, which come in no particular order unless `end` says so. */
export function defineDescendants(walk: DocumentWalk, step: WalkStep = {}): RawBuilder<unknown> {
  const { childCondition } = step;
  const start = step.start ?? startAt(walk.rootId);
  const end = step.end ?? sql``;
  return sql`descendants (_id, depth, container, sequence) AS (
    ${start}
    UNION ALL
    SELECT child._id, depth + 1, child.container, child.sequence
    FROM descendants AS parent CROSS JOIN ${CHILDREN} ON child.container = parent._id
    WHERE ${isOpen(walk)} ${childCondition ? sql`AND ${childCondition}` : sql``}
    ${end})`;
}

/** The blocks of a page as they are read from top to bottom. */
export function selectDocumentIds(
  db: QueryConnection,
  walk: DocumentWalk,
  { limit, offset }: PageRange,
): number[] {
  // The deepest block comes first, so that its siblings wait until all below it has been read.
  const selectAll = (range: RawBuilder<unknown>) =>
    selectIds(defineDescendants(walk, { end: sql`ORDER BY 2 DESC, 4, 1 ${range}` }));
  if (limit >= 0 && offset + limit >= FAR_OFFSET) return readIdsAround(db, selectAll, { limit, offset });
  const query =
    limit < 0
      ? selectAll(sql`LIMIT -1 OFFSET ${offset}`)
      : selectIds(defineNextDescendants(walk, sql`ORDER BY 2 DESC LIMIT ${limit} OFFSET ${offset}`));
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
}

function selectIds(descendants: RawBuilder<unknown>): RawBuilder<{ _id: number }> {
  return sql`WITH RECURSIVE ${descendants} SELECT _id FROM descendants`;
}

/** Leads from each block to its first child and to its next sibling only. */
function defineNextDescendants(walk: DocumentWalk, end: RawBuilder<unknown>): RawBuilder<unknown> {
  const firstChild = sql`SELECT child._id FROM ${CHILDREN}
    WHERE child.container = last._id ORDER BY child.sequence, child._id LIMIT 1`;
  const nextEqual = sql`SELECT child._id FROM ${CHILDREN}
    WHERE child.container = last.container AND child.sequence = last.sequence AND child._id > last._id
    ORDER BY child._id LIMIT 1`;
  const nextGreater = sql`SELECT child._id FROM ${CHILDREN}
    WHERE child.container = last.container AND child.sequence > last.sequence
    ORDER BY child.sequence, child._id LIMIT 1`;
  return sql`descendants (_id, depth, container, sequence) AS (
    ${startAt(walk.rootId)}
    UNION ALL
    SELECT next._id, depth + 1, next.container, next.sequence
    FROM descendants AS last CROSS JOIN block AS next ON next._id = (${firstChild})
    WHERE ${isOpen(walk, sql`last`)}
    UNION ALL
    SELECT next._id, depth, next.container, next.sequence
    FROM descendants AS last CROSS JOIN block AS next ON next._id = coalesce((${nextEqual}), (${nextGreater}))
    WHERE depth > 0
    ${end})`;
}

function startAt(rootId: number): RawBuilder<unknown> {
  return sql`SELECT _id, 0, container, sequence FROM block WHERE _id = ${rootId}`;
}

/** Whether the blocks below one belong to the document. */
function isOpen({ maxDepth, isBounded }: DocumentWalk, parent = sql`parent`): RawBuilder<unknown> {
  if (!isBounded) return sql`depth < ${maxDepth}`;
  return sql`depth < ${maxDepth} AND (depth = 0 OR NOT EXISTS (
    SELECT 1 FROM block INDEXED BY idx_block_is_boundary WHERE is_boundary = 1 AND block._id = ${parent}._id))`;
}

export function countDocument(db: QueryConnection, walk: DocumentWalk): number {
  if (!isWholeTree(db, walk)) return countDescendants(db, walk);
  return 1 + countRows(db, "block", sql`root_id = ${walk.rootId}`);
}

/** Then an index knows the number of its blocks, and nobody has to go from one to the next. */
function isWholeTree(db: QueryConnection, { rootId, maxDepth, isBounded }: DocumentWalk): boolean {
  if (isBounded || maxDepth < DEEP_BLOCK_LEVEL) return false;
  const root = db.get("SELECT 1 FROM block WHERE _id = ? AND container IS NULL", rootId);
  const deepBlock = `SELECT 1 FROM block INDEXED BY idx_block_deep WHERE root_id = ? AND ${DEEP_BLOCK_CONDITION}`;
  return root !== undefined && db.get(`${deepBlock} LIMIT 1`, rootId) === undefined;
}

/** How many blocks are read before this one; nothing for a block that isn't in the document. */
export function countBlocksBefore(
  db: QueryConnection,
  walk: DocumentWalk,
  blockId: number,
): number | undefined {
  const line = findLine(db, walk, blockId);
  if (!line) return undefined;
  const depth = line.length - 1;
  return line.slice(0, -1).reduce((count, { _id, container, sequence }, index) => {
    const siblingsBefore = sql`SELECT _id, ${depth - index}, container, sequence FROM block
      WHERE container = ${container} AND (sequence, _id) < (${sequence}, ${_id})`;
    return count + countDescendants(db, walk, siblingsBefore);
  }, depth);
}

/** The block and what leads to it, up to the root. */
function findLine(
  db: QueryConnection,
  { rootId, maxDepth, isBounded }: DocumentWalk,
  blockId: number,
): LineBlock[] | undefined {
  const line = db.all<LineBlock>(
    `WITH RECURSIVE line (_id, container, sequence, is_boundary, height) AS (
      SELECT _id, container, sequence, is_boundary, 0 FROM block WHERE _id = :blockId
      UNION ALL
      SELECT block._id, block.container, block.sequence, block.is_boundary, height + 1
      FROM line JOIN block ON block._id = line.container
      WHERE line._id <> :rootId AND height < :maxDepth)
    SELECT * FROM line ORDER BY height`,
    { blockId, rootId, maxDepth },
  );
  const isClosed = isBounded && line.slice(1, -1).some(({ is_boundary: isBoundary }) => isBoundary !== 0);
  return line.at(-1)?._id === rootId && !isClosed ? line : undefined;
}

function countDescendants(db: QueryConnection, walk: DocumentWalk, start?: RawBuilder<unknown>): number {
  const query = sql<{ count: number }>`WITH RECURSIVE ${defineDescendants(walk, start && { start })}
    SELECT count(*) AS count FROM descendants`;
  return readSummary(db, query.compile(db.compose))[0]!.count;
}
