import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildBlockCondition } from "../../data-grid/queries/block-filters.ts";
import { OWN_TIME, timeOrNull } from "../../data-grid/queries/time-condition.ts";
import { allOf, type MaybeCondition, where } from "../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { isVisible } from "../../reading-scope/visible-blocks.ts";
import { JOIN_ENTRIES } from "../filtering/entries-of-blocks.ts";
import { type FilterPredicate, filterPredicateToUiFilter } from "../filtering/filter-predicate.ts";
import { takeOwnTime } from "../filtering/take-own-time.ts";
import { isOfUndatedEntry, leavesOutUndated } from "../filtering/undated-left-out.ts";
import { BUCKET_FORMATS, type BucketSize } from "./bucket-formats.ts";

export interface AggregateBucket {
  readonly key: string;
  /** How many blocks. */
  readonly count: number;
  /** In how many notes, mails, chats and the like. */
  readonly entries: number;
}

interface AggregateRequest {
  readonly predicates: readonly FilterPredicate[];
  readonly reader: ReadingScope;
}

type TimeField = typeof OWN_TIME | "ctime" | "mtime";

export interface TemporalRequest extends AggregateRequest {
  readonly bucket: BucketSize;
  readonly field: TimeField;
}

export interface DimensionRequest extends AggregateRequest {
  readonly column: "datastore" | "structure_type";
}

export interface AggregateAnswer {
  readonly buckets: readonly AggregateBucket[];
  /** Whether entries are missing whose date nobody knows. */
  readonly isUndatedLeftOut: boolean;
}

/** The last bucket by time, of what has none. */
const NO_DATE = "no date";

/** Both go through all blocks that pass, in the vault's thread. */
export const AGGREGATE_QUERIES = {
  temporalBuckets: queryTemporalBuckets,
  dimensionBuckets: queryDimensionBuckets,
};

function queryTemporalBuckets(
  db: QueryConnection,
  { bucket, field, ...request }: TemporalRequest,
): AggregateAnswer {
  const time = sql.raw(timeOrNull(field));
  // Each mention of the time would be looked up anew.
  const key = sql`coalesce(strftime(${BUCKET_FORMATS[bucket]}, ${time} / 1000, 'unixepoch'), ${NO_DATE})`;
  // A part may lack the date that its entry has.
  const isOfEntry = field === OWN_TIME ? sql`true` : sql`${time} IS NOT NULL OR ${isOfUndatedEntry(field)}`;
  const entry = sql`iif(${isOfEntry}, held.entry, NULL)`;
  return answer(db, request, field, (condition) => {
    return sql`SELECT ${key} AS key, count(*) AS count, count(DISTINCT ${entry}) AS entries
      FROM block ${JOIN_ENTRIES} ${where(condition)} GROUP BY key ORDER BY key = ${NO_DATE}, key`;
  });
}

function queryDimensionBuckets(
  db: QueryConnection,
  { column, ...request }: DimensionRequest,
): AggregateAnswer {
  const value = sql.ref(`block.${column}`);
  return answer(db, request, "mtime", (condition) => {
    return sql`SELECT CAST(${value} AS TEXT) AS key, count(*) AS count, count(DISTINCT held.entry) AS entries
      FROM block ${JOIN_ENTRIES} ${where(condition)} GROUP BY ${value} ORDER BY count DESC, ${value}`;
  });
}

/** What a filter asks of the last change is about the time that is counted by. */
function answer(
  db: QueryConnection,
  { predicates, reader }: AggregateRequest,
  timeField: TimeField,
  count: (condition: MaybeCondition) => RawBuilder<AggregateBucket>,
): AggregateAnswer {
  const filters = predicates.map(filterPredicateToUiFilter).map((filter) => {
    return filter.field === "editedTime" ? { ...filter, field: timeField } : filter;
  });
  const shown = isVisible(db.raw, reader);
  const { others, isInTime } = takeOwnTime(db, filters);
  const query = count(allOf([buildBlockCondition(db, others), isInTime, shown]));
  return {
    buckets: db.all(query.compile(db.compose)),
    isUndatedLeftOut: leavesOutUndated(db, filters, shown),
  };
}
