import { type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildDateCondition, DATE_HERE, isDateField, isDateOf } from "./block-dates.ts";
import { isTimeColumn, toBlockColumn } from "./block-entity.ts";
import type { BlockScope } from "./block-filters.ts";
import { type BlockSort, buildBlockOrder, completeSorts } from "./block-sorts.ts";
import { type BlockIndex, blocksBy } from "./blocks-by.ts";
import { countRows } from "./count-rows.ts";
import { readSortedIds } from "./read-sorted-ids.ts";
import { selectAroundTime } from "./select-around-time.ts";
import { isUntimed, OWN_TIME, OWN_TIME_HERE } from "./time-condition.ts";
import { allOf, type MaybeCondition, where } from "./ui-filters.ts";
import { inDirection } from "./ui-sorts.ts";

interface Page {
  /** Which blocks stand behind the cursor. */
  readonly start: MaybeCondition;
  readonly limit: number;
  readonly offset: number;
}

const TIME_INDEXES: Readonly<Record<string, BlockIndex>> = {
  mtime: "idx_block_mtime",
  ctime: "idx_block_ctime",
};

const DAY_MS = 24 * 60 * 60 * 1000;
/** So many entries of an index are read while a single block is looked at. */
const PASSES_PER_LOOK = 20;

/**
 * The blocks of a page, in their order. Choosing the ids first spares reading the texts of all that are sorted.
 * `total` is how many blocks the scope has.
 */
export function selectBlockIds(
  db: QueryConnection,
  scope: BlockScope,
  total: number,
  sorts: readonly UiSort[],
  page: Page,
): number[] {
  if (page.offset >= total) return [];
  const complete = completeSorts(sorts);
  const [first, ...others] = complete;
  if (first && isDateField(first.field)) return selectByDate(db, scope, first, others, page);
  const isByTime = first && isTimeColumn(toBlockColumn(first.field));
  const early = isByTime
    ? selectByTime(db, scope, total, first, others, page)
    : first?.field === OWN_TIME && selectAmongFirstByOwnTime(db, scope, total, complete, page);
  if (early) return early;
  if (page.start) return selectIds(db, blocksBy(scope.index), scope.search, buildBlockOrder(complete), page);
  const blocks = { source: blocksBy(scope.index), condition: scope.search, sorts: complete };
  return readSortedIds(db, blocks, total, page);
}

/**
 * Indexes hold the blocks in order of time, but those without one stand among the others there. If that matters, they are
 * left out, and come after them.
 */
function selectByTime(
  db: QueryConnection,
  scope: BlockScope,
  total: number,
  first: UiSort,
  others: readonly UiSort[],
  page: Page,
): number[] | undefined {
  const column = toBlockColumn(first.field);
  const isOrdered = scope.orderedBy.includes(column);
  const sorts = [{ ...first, isByTimeAlone: true }, ...others];
  const select = (range: Page) =>
    isOrdered ? selectInOrder(db, scope, sorts, range) : selectAmongFirst(db, scope, total, sorts, range);
  const isTimed = findTimed(db, column, first.direction);
  if (!isTimed) return select(page);
  const timed = select({ ...page, start: allOf([page.start, isTimed]) });
  if (!timed || timed.length === page.limit) return timed;
  const source = blocksBy(scope.index);
  const timedCount =
    timed.length > 0
      ? page.offset + timed.length
      : countRows(db, source, allOf([scope.search, page.start, isTimed]));
  const untimed = selectIds(db, source, scope.search, buildBlockOrder(others), {
    start: allOf([page.start, isUntimed(column)]),
    limit: page.limit - timed.length,
    offset: Math.max(page.offset - timedCount, 0),
  });
  return [...timed, ...untimed];
}

/** What blocks with a time have in common; none where the others come last by themselves. */
function findTimed(db: QueryConnection, column: string, direction: UiSort["direction"]): MaybeCondition {
  const time = sql.ref(`block.${column}`);
  const query = sql<{ first: number | null }>`SELECT min(${time}) AS first FROM block`;
  const { first } = db.get(query.compile(db.compose))!;
  if (first === null || first > 0 || (first === 0 && direction === "desc")) return undefined;
  return first === 0 ? sql`${time} > 0` : sql`${time} <> 0`;
}

/** Follows an index that holds the blocks in order of time. */
function selectInOrder(
  db: QueryConnection,
  { search: condition, index }: BlockScope,
  sorts: readonly BlockSort[],
  page: Page,
): number[] {
  const source = blocksBy(index);
  const order = buildBlockOrder(sorts);
  const [{ field, direction }] = sorts as [UiSort];
  const column = toBlockColumn(field);
  const isOrderOfIndex = column === "mtime" && direction === "desc" && sorts[1]?.field === "_id";
  if (isOrderOfIndex || page.offset === 0) return selectIds(db, source, condition, order, page);
  // To skip blocks takes far longer while those of the same time have to be sorted.
  const time = sql.ref(`block.${column}`);
  const query = sql<{ time: number }>`
    SELECT ${time} AS time FROM ${source} ${where(allOf([condition, page.start]))}
    ORDER BY ${inDirection(time, direction)} LIMIT 1 OFFSET ${page.offset}`;
  const first = db.get(query.compile(db.compose));
  if (!first) return [];
  const [before, since] = direction === "desc" ? [sql`>`, sql`<=`] : [sql`<`, sql`>=`];
  const isBefore = sql<never>`${time} ${before} ${first.time}`;
  const offset = page.offset - countRows(db, source, allOf([condition, page.start, isBefore]));
  const isRest = sql<never>`${time} ${since} ${first.time}`;
  return selectIds(db, source, allOf([condition, isRest]), order, { ...page, offset });
}

/**
 * Where many blocks pass, a page of them stands early in the order of time. It is looked for there, unless finding
 * and sorting all would be less work.
 */
function selectAmongFirst(
  db: QueryConnection,
  { condition, search, isList, index }: BlockScope,
  total: number,
  sorts: readonly BlockSort[],
  page: Page,
): number[] | undefined {
  if (!condition) return undefined;
  const [{ field, direction }] = sorts as [UiSort];
  const column = toBlockColumn(field);
  const blockCount = countRows(db, "block", undefined);
  const reach = Math.ceil((3 * (page.offset + page.limit) * blockCount) / total);
  // A list tells by the id whether a block passes, and the index by creation holds the other time too.
  const looksSaved = (isList ? PASSES_PER_LOOK : 1) / (index === "idx_block_ctime" ? PASSES_PER_LOOK : 1);
  if (reach >= total * looksSaved) return undefined;
  const time = sql.ref(`block.${column}`);
  const lastTime = sql`(
    SELECT ${time} FROM block ${where(page.start)}
    ORDER BY ${inDirection(time, direction)} LIMIT 1 OFFSET ${reach})`;
  const isAmongFirst = sql<never>`${time} ${direction === "desc" ? sql`>=` : sql`<=`} ${lastTime}`;
  const passes = allOf([isAmongFirst, isList ? search : condition]);
  const ids = selectIds(db, blocksBy(TIME_INDEXES[column]), passes, buildBlockOrder(sorts), page);
  return ids.length === page.limit ? ids : undefined;
}

/**
 * The same by the time that stands beside a block. No index holds it, but indexes find all blocks for which it may be among
 * the first.
 */
function selectAmongFirstByOwnTime(
  db: QueryConnection,
  { search }: BlockScope,
  total: number,
  sorts: readonly UiSort[],
  page: Page,
): number[] | undefined {
  const [{ direction }] = sorts as [UiSort];
  const reach = Math.ceil((3 * (page.offset + page.limit) * countRows(db, "block", undefined)) / total);
  if (page.start || reach >= total) return undefined;
  const query = sql<{ time: number }>`
    SELECT ctime AS time FROM block WHERE ctime <> 0
    ORDER BY ${inDirection(sql`ctime`, direction)} LIMIT 1 OFFSET ${reach}`;
  const last = db.get(query.compile(db.compose));
  if (!last) return undefined;
  const isAmongFirst = (time: RawBuilder<unknown>, slackMs = 0) =>
    direction === "desc"
      ? sql<never>`${time} >= ${last.time - slackMs}`
      : sql<never>`${time} <= ${last.time + slackMs}`;
  // A day is stored as it begins in Greenwich.
  const early = selectAroundTime((time) => isAmongFirst(time, DAY_MS));
  const source = sql`(${early}) AS early CROSS JOIN block ON block._id = early._id`;
  const passes = allOf([isAmongFirst(OWN_TIME_HERE), search]);
  const ids = selectIds(db, source, passes, buildBlockOrder(sorts), page);
  return ids.length === page.limit ? ids : undefined;
}

// Only few blocks have a date. They come first, and the others after them.
function selectByDate(
  db: QueryConnection,
  { search }: BlockScope,
  { field, direction }: UiSort,
  others: readonly UiSort[],
  page: Page,
): number[] {
  const { limit, offset } = page;
  const order = buildBlockOrder(others);
  const dated = selectIds(
    db,
    sql`block_dates JOIN block ON block._id = block_dates.block`,
    allOf([isDateOf(field), search]),
    [inDirection(DATE_HERE, direction), ...order],
    page,
  );
  if (dated.length === limit) return dated;
  const isDated = buildDateCondition({ field, operator: "isNotNull" });
  const isUndated = buildDateCondition({ field, operator: "isNull" });
  const datedCount =
    dated.length > 0 ? offset + dated.length : countRows(db, "block", allOf([search, isDated]));
  const undated = selectIds(db, sql`block`, allOf([search, isUndated]), order, {
    ...page,
    limit: limit - dated.length,
    offset: Math.max(offset - datedCount, 0),
  });
  return [...dated, ...undated];
}

function selectIds(
  db: QueryConnection,
  source: RawBuilder<unknown>,
  condition: MaybeCondition,
  order: readonly RawBuilder<unknown>[],
  { limit, offset, start }: Page,
): number[] {
  const range = sql`LIMIT ${limit} OFFSET ${offset}`;
  const query = buildIdQuery(source, allOf([condition, start]), order, range);
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
}

function buildIdQuery(
  source: RawBuilder<unknown>,
  condition: MaybeCondition,
  order: readonly RawBuilder<unknown>[],
  range: RawBuilder<unknown>,
): RawBuilder<{ _id: number }> {
  return sql`SELECT block._id FROM ${source} ${where(condition)} ORDER BY ${sql.join(order)} ${range}`;
}
