import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { allOf, type MaybeCondition, where } from "../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { isVisible } from "../../reading-scope/visible-blocks.ts";
import type { FilterPredicate } from "../filtering/filter-predicate.ts";

/** How SQLite writes the time of each bucket, in UTC. */
export const BUCKET_FORMATS = {
  hour: "%Y-%m-%dT%H:00",
  day: "%Y-%m-%d",
  week: "%G-W%V",
  month: "%Y-%m",
  year: "%Y",
} as const;
export type BucketSize = keyof typeof BUCKET_FORMATS;

export interface AggregateBucket {
  readonly key: string;
  readonly count: number;
}

interface AggregateRequest {
  readonly predicates: readonly FilterPredicate[];
  readonly reader: ReadingScope;
}

export interface TemporalRequest extends AggregateRequest {
  readonly bucket: BucketSize;
  readonly field: "ctime" | "mtime";
}

export interface DimensionRequest extends AggregateRequest {
  readonly column: "datastore" | "structure_type";
}

/** Both go through all blocks that pass, in the vault's thread. */
export const AGGREGATE_QUERIES = {
  temporalBuckets: queryTemporalBuckets,
  dimensionBuckets: queryDimensionBuckets,
};

function queryTemporalBuckets(
  db: QueryConnection,
  { bucket, field, ...request }: TemporalRequest,
): AggregateBucket[] {
  const format = BUCKET_FORMATS[bucket];
  const query = sql<AggregateBucket>`
    SELECT coalesce(strftime(${format}, ${sql.ref(`block.${field}`)} / 1000, 'unixepoch'), '') AS key,
      count(*) AS count
    FROM block ${where(buildCondition(db, request, field))}
    GROUP BY key ORDER BY key`;
  return db.all(query.compile(db.compose));
}

function queryDimensionBuckets(
  db: QueryConnection,
  { column, ...request }: DimensionRequest,
): AggregateBucket[] {
  const value = sql.ref(`block.${column}`);
  const query = sql<AggregateBucket>`
    SELECT CAST(${value} AS TEXT) AS key, count(*) AS count
    FROM block ${where(buildCondition(db, request, "mtime"))}
    GROUP BY ${value} ORDER BY count DESC, ${value}`;
  return db.all(query.compile(db.compose));
}

/** The times of a filter are about the column that is counted by. */
function buildCondition(
  db: QueryConnection,
  { predicates, reader }: AggregateRequest,
  timeColumn: "ctime" | "mtime",
): MaybeCondition {
  return allOf([
    ...predicates.map((predicate) => buildPredicateCondition(predicate, timeColumn)),
    isVisible(db.raw, reader),
  ]);
}

function buildPredicateCondition(predicate: FilterPredicate, timeColumn: "ctime" | "mtime"): MaybeCondition {
  const time = sql.ref(`block.${timeColumn}`);
  switch (predicate.type) {
    case "datastore-in":
      return sql`block.datastore IN (${sql.join([...predicate.datastoreIds])})`;
    case "root-eq":
      return sql`block.root_id = ${predicate.rootId}`;
    case "structure-type-eq":
      return sql`block.structure_type = ${predicate.structureType}`;
    case "is-entry-eq":
      return sql`block.is_entry = ${Number(predicate.value)}`;
    case "edited-after":
      return sql`${time} >= ${Date.parse(predicate.ts)}`;
    case "edited-before":
      return sql`${time} <= ${Date.parse(predicate.ts)}`;
    default:
      throw new Error(`Unknown filter-predicate variant: ${JSON.stringify(predicate)}`);
  }
}
