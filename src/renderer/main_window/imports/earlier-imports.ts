/*
 * Reads past imports back from two databases and joins them into ImportRun objects. One query
 * lists the operations in the order to show, a second fetches the vault's activities with the same
 * ids, and toRun merges each pair. The hooks wrap this for react-query under keys that hold the
 * vault's id, so that vaults never share a cached answer. What a source's latest import left out
 * is read from the activities alone.
 */
import { keepPreviousData, useInfiniteQuery, useQuery } from "@tanstack/react-query";
import type { EVENT_STORE } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiActivity } from "../../../../shared/data-grid/ui-activity.ts";
import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";
import type { UiFilter } from "../../../../shared/data-grid/ui-records.ts";
import { readLeftOut } from "../../../../shared/imports/left-out.ts";
import { nameSource } from "../../../../shared/reading/name-source.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { queryRows } from "../queries/query-rows.ts";
import { useVault } from "../queries/vault-context.ts";
import type { ImportRun, RunState } from "./import-run.ts";

/**
 * EVENT_STORE is imported as a type only, which leaves no value at runtime. The name is therefore
 * written out here, and the compiler checks it against that type.
 */
const OPERATIONS_DATABASE: typeof EVENT_STORE = "eventstore";
const PAGE_SIZE = 30;
/**
 * The default for fetchOperations. toRun knows the same three: it keeps "update" and "reparse" and
 * takes whatever else comes for an "import".
 */
const OPERATION_TYPES = ["import", "update", "reparse"];

interface OperationsPage {
  /** Imports unless told otherwise. */
  readonly types?: readonly string[];
  /**
   * Added to the filter on the operation's type, not put in its place.
   */
  readonly filters: readonly UiFilter[];
  readonly limit: number;
  readonly offset?: number;
}

/** What the application keeps of such operations, latest first. */
export function fetchOperations({ types = OPERATION_TYPES, filters, limit, offset = 0 }: OperationsPage) {
  return queryRows({
    database: OPERATIONS_DATABASE,
    entity: "eventstore-operations",
    filters: [{ field: "operationType", operator: "in", value: types }, ...filters],
    sorts: [{ field: "startedAt", direction: "desc" }],
    pagination: { limit, offset },
  });
}

/** The vault's imports of all times that have ended, page by page. */
export function useEarlierImports() {
  // Both the cache key and the first filter need the id, as the operations database is not the
  // vault's own and is narrowed to it only by that filter.
  const { id: vaultId } = useVault();
  return useInfiniteQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "imports"],
    initialPageParam: 0,
    queryFn: ({ pageParam: offset }) => {
      // Those that still wait could fill pages by themselves.
      const filters: readonly UiFilter[] = [
        { field: "vaultId", operator: "eq", value: vaultId },
        { field: "status", operator: "neq", value: "running" },
      ];
      return fetchRuns(vaultId, { filters, limit: PAGE_SIZE, offset });
    },
    // The offset counts full pages: after two pages it is 2 * 30 = 60. That holds because
    // fetchRuns returns one run for each operation, even for one without an activity. Undefined
    // tells react-query that there is no further page.
    getNextPageParam: ({ hasMore }, pages) => (hasMore ? pages.length * PAGE_SIZE : undefined),
    placeholderData: keepPreviousData,
  });
}

export function useEarlierImport(importId: string) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "import", importId],
    // A query function must not resolve to undefined, which react-query treats as a failure. Null
    // stands for an import that wasn't found.
    queryFn: async () => (await fetchRun(vaultId, importId)) ?? null,
  });
}

/**
 * Unlike the list, this doesn't leave out running operations, so the run returned may not have
 * ended yet. Undefined if no import, update or reparse has this id.
 */
export async function fetchRun(vaultId: string, importId: string): Promise<ImportRun | undefined> {
  const filters = [{ field: "_id", operator: "eq", value: importId }];
  return (await fetchRuns(vaultId, { filters, limit: 1 })).runs[0];
}

/** What the latest import of a source could not bring. Nothing of one that brought all, or that an older version made. */
export function useLatestLeftOut(datastoreGuid: string) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "left-out", datastoreGuid],
    queryFn: async () => {
      const filters: readonly UiFilter[] = [
        { field: "datastoreGuid", operator: "eq", value: datastoreGuid },
        { field: "eventType", operator: "in", value: ["import", "update"] },
      ];
      // One row is enough only as long as activities come latest first, since fetchActivities asks
      // for no order itself.
      const [latest] = await fetchActivities(vaultId, filters, 1);
      // Only the newest import counts. Once a later one brings everything, what an earlier one
      // left out is no longer told.
      if (!latest?.leftOut) return null;
      return { importId: latest.guid, leftOut: readLeftOut(latest.leftOut.count, latest.leftOut) };
    },
  });
}

/** The operations say how the imports ended, the vault's own record how much they brought. */
async function fetchRuns(vaultId: string, page: OperationsPage) {
  // The operations must come first, as their ids select the activities.
  const { data: operations, hasMore } = await fetchOperations(page);
  const importIds = operations.map(({ _id }) => _id);
  const filters: readonly UiFilter[] = [{ field: "guid", operator: "in", value: importIds }];
  // An activity shares its guid with the operation's _id, so as many rows as ids suffice. For an
  // empty page the limit is still 1 rather than 0.
  const activities = await fetchActivities(vaultId, filters, Math.max(1, importIds.length));
  const activityOf = new Map(activities.map((activity) => [activity.guid, activity]));
  // Going through the operations keeps their order and count. One without an activity gets a run
  // without an outcome, not a gap in the list.
  return { runs: operations.map((operation) => toRun(operation, activityOf.get(operation._id))), hasMore };
}

/** What the vault itself has recorded, latest first. */
async function fetchActivities(
  vaultId: string,
  filters: readonly UiFilter[],
  limit: number,
): Promise<readonly UiActivity[]> {
  const { data } = await queryRows({
    database: vaultId,
    entity: "activities",
    filters,
    sorts: [],
    pagination: { limit, offset: 0 },
  });
  return data;
}

/**
 * Merges the two records. For the names, the operation's word comes before the activity's.
 * Optional fields are spread in only when there is something to hold, so that a missing key means
 * "not known".
 */
export function toRun(operation: UiOperation, activity?: UiActivity): ImportRun {
  const { operationType, startedAt, completedAt, duration, datastoreId, datastoreGuid, failure } = operation;
  // Each time stands in for the other. With only a start of 5000, both become 5000; with only an
  // end of 9000, the start becomes 9000. With neither, both are 0.
  const endedAt = Number(completedAt ?? startedAt ?? 0);
  // The datastoreId and the duration are compared with null, because a plain truth check would
  // also drop a 0.
  return {
    importId: operation._id,
    vaultId: operation.vaultId ?? "",
    operation: operationType === "update" || operationType === "reparse" ? operationType : "import",
    state: stateOf(operation),
    datastoreName: nameSource(operation.datastoreName ?? activity?.datastoreName ?? ""),
    datasourceName: operation.datasourceName ?? activity?.datasourceName ?? "",
    startedAt: Number(startedAt ?? endedAt),
    heardAt: endedAt,
    endedAt,
    ...(datastoreId !== null && { datastoreId }),
    ...(datastoreGuid && { datastoreGuid }),
    ...(operation.inboxDispatched && { isFromInbox: true }),
    ...(activity?.isRepair && { isRereading: true }),
    ...(failure && {
      error: {
        message: failure.explanation ?? "",
        ...(failure.code && { code: failure.code }),
        ...(failure.deletion && { deletion: failure.deletion }),
      },
    }),
    ...(activity && {
      outcome: {
        ...(activity.entries && { entries: activity.entries }),
        ...(duration !== null && { durationMs: duration }),
        ...(activity.missingParts && { missingParts: activity.missingParts }),
        ...(activity.leftOut && {
          leftOut: readLeftOut(activity.leftOut.count, activity.leftOut),
          ...(activity.leftOut.warnings && { warnings: activity.leftOut.warnings }),
        }),
      },
    }),
  };
}

/**
 * The reason is looked at before the status, so an interrupted operation is told as such whatever
 * its status says. A status that isn't known here counts as failed.
 */
function stateOf({ status, reason }: UiOperation): RunState {
  if (reason === "interrupted") return "interrupted";
  if (status === "completed" || status === "cancelled" || status === "running") return status;
  return "failed";
}
