/*
 * Turns the filters of a search into SQL conditions on block. Names of datasources are first
 * resolved to datastores, then the places and the time range are joined so that a block must meet
 * them all. The time can also be built alone, for a caller that keeps it apart.
 */
import type { FtsSearchRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildTimeCondition, OWN_TIME } from "./time-condition.ts";
import { allOf, isAmong, type MaybeCondition } from "./ui-filters.ts";

type SearchFilters = NonNullable<FtsSearchRequest["filters"]>;

/** What a block of `block` must be like to pass the filters of a search; null when none can. */
export function buildSearchScope(
  db: QueryConnection,
  { datastoreIds = [], datasourceIds: datasourceNames = [], timeRange }: SearchFilters,
): MaybeCondition | null {
  // Ids that are no numbers drop out: "x" alone leaves no restriction, "2" and "x" leave 2.
  const wantedDatastores = datastoreIds.map(Number).filter(Number.isFinite);
  const ofDatasources = datasourceNames.length > 0 ? findDatastores(db, datasourceNames) : undefined;
  // Names that lead to no datastore rule out every block, unlike an absent filter, which is
  // undefined here.
  if (ofDatasources?.length === 0) return null;
  return allOf([
    wantedDatastores.length > 0 ? isAmong("block.datastore", wantedDatastores) : undefined,
    ofDatasources && isAmong("block.datastore", ofDatasources),
    buildTimeRange(timeRange),
  ]);
}

function findDatastores(db: QueryConnection, datasourceNames: readonly string[]): number[] {
  const datastores = db.all<{ _id: number }>(
    `SELECT datastore._id FROM datastore JOIN datasource ON datasource._id = datastore.datasource
     WHERE datasource.name IN (SELECT value FROM json_each(?))`,
    JSON.stringify(datasourceNames),
  );
  return datastores.map(({ _id }) => _id);
}

/** The same for the times alone. */
export function buildTimeRange(timeRange: SearchFilters["timeRange"]): MaybeCondition {
  if (!timeRange) return undefined;
  const { start, end, field } = timeRange;
  // Other fields, such as editedTime, fall back to ctime.
  const isKnown = field === "mtime" || field === OWN_TIME;
  return buildTimeCondition({ field: isKnown ? field : "ctime", operator: "between", value: [start, end] });
}
