import { type CompiledQuery, type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockOrder } from "./block-sorts.ts";
import { findRememberedIds, readAllIds, readSummary } from "./read-summary.ts";
import { type MaybeCondition, where } from "./ui-filters.ts";

/** Blocks in an order that no index holds: to find a page of them, SQLite has to look at all. */
export interface SortedBlocks {
  /** Where to find them, for a FROM clause. */
  readonly source: RawBuilder<unknown>;
  readonly condition: MaybeCondition;
  /** They leave nothing of the order open. */
  readonly sorts: readonly UiSort[];
  readonly isBackwards?: boolean;
}

interface PageRange {
  readonly limit: number;
  readonly offset: number;
}

const READ_AT_ONCE = 5000;
/** To pick out the first blocks takes so many times longer for each of them than to sort all. */
const COST_OF_PICKING = 8;

/**
 * A page of the blocks, of which there are `total`. Those around it are read along, so that whoever scrolls on gets them
 * from memory. A page near the end is counted from there, and one in the middle cut from the whole list.
 */
export function readSortedIds(
  db: QueryConnection,
  blocks: SortedBlocks,
  total: number,
  { limit, offset }: PageRange,
): number[] {
  const all = compileAll(db, blocks);
  const start = offset - (offset % READ_AT_ONCE);
  const end = Math.ceil((offset + limit) / READ_AT_ONCE) * READ_AT_ONCE;
  const reach = Math.min(end, total - start);
  const isInMiddle = reach > end - start && reach * COST_OF_PICKING > total;
  const known = isInMiddle ? readAllIds(db, all) : findRememberedIds(db, all);
  if (known) return [...known.subarray(offset, offset + limit)];
  const around =
    reach === end ? readRange(db, blocks, start, end) : readFromEnd(db, blocks, total, start, end);
  return around.slice(offset - start, offset - start + limit);
}

/** The place of a block, if the whole list was read before. */
export function findRememberedPlace(
  db: QueryConnection,
  blocks: SortedBlocks,
  id: number,
): number | undefined {
  const place = findRememberedIds(db, compileAll(db, blocks))?.indexOf(id);
  return place === -1 ? undefined : place;
}

function readFromEnd(
  db: QueryConnection,
  blocks: SortedBlocks,
  total: number,
  start: number,
  end: number,
): number[] {
  return readRange(db, { ...blocks, isBackwards: true }, Math.max(total - end, 0), total - start).reverse();
}

function readRange(db: QueryConnection, blocks: SortedBlocks, start: number, end: number): number[] {
  const query = select(blocks, sql`LIMIT ${end - start} OFFSET ${start}`);
  return readSummary(db, query.compile(db.compose)).map(({ _id }) => _id);
}

function compileAll(db: QueryConnection, blocks: SortedBlocks): CompiledQuery<{ _id: number }> {
  return select(blocks, sql``).compile(db.compose);
}

function select(
  { source, condition, sorts, isBackwards }: SortedBlocks,
  range: RawBuilder<unknown>,
): RawBuilder<{ _id: number }> {
  return sql`SELECT block._id FROM ${source} ${where(condition)}
    ORDER BY ${sql.join(buildBlockOrder(sorts, isBackwards))} ${range}`;
}
