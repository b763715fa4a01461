/*
 * Reads one page of the vault's activity and turns the stored rows into what the grid shows. The
 * condition is built once and serves two statements: one counts the matches, the other fetches the
 * page. Each row then gets a summary line, a Date for its time, and the parts of its metadata that
 * were noted. An error at any of these steps is logged and answered with an empty list.
 */
import { performance } from "node:perf_hooks";
import { sql } from "kysely";
import type { UiActivity } from "../../../../../shared/data-grid/ui-activity.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { EntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import type { NotedLeftOut } from "../../../../../shared/imports/evaluation-report.ts";
import type { MissingParts } from "../../../../../shared/imports/import-statistics.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  ACTIVITY_EVENTS_UI_TO_STORAGE_FIELD_MAP,
  ACTIVITY_RECORDS,
  buildActivityCondition,
  buildActivityOrder,
} from "./activities-fields.ts";
import { type ActivityCounts, summarizeActivity } from "./activities-summary.ts";
import { countRows } from "./count-rows.ts";
import { where } from "./ui-filters.ts";

/**
 * Only for requests that name no limit; one that is named is not capped here.
 */
const DEFAULT_LIMIT = 50;

/**
 * A row as SQLite returns it. The omitted fields are either declared anew below in their stored
 * form or added by toActivity.
 */
type ActivityRow = Omit<
  UiActivity,
  "ctime" | "summary" | "vaultName" | "entries" | "missingParts" | "leftOut" | "isRepair"
> &
  ActivityCounts & {
    readonly ctime: number;
    /**
     * JSON text, or null where the metadata lacks it or can't be read.
     */
    readonly entries: string | null;
    readonly missingParts: string | null;
    readonly leftOut: string | null;
    /**
     * SQLite has no booleans: a comparison gives 0 or 1, and null where there was nothing to
     * compare.
     */
    readonly isRepair: 0 | 1 | null;
  };

/**
 * Each expression is named after its field in the map, so the rows need no renaming afterwards.
 */
const FIELDS = Object.entries(ACTIVITY_EVENTS_UI_TO_STORAGE_FIELD_MAP).map(
  ([field, expression]) => sql`${expression} AS ${sql.ref(field)}`,
);

const METADATA = sql`coalesce(eu.metadata, ei.metadata, ed.metadata)`;
/**
 * The operator -> gives JSON text, which toActivity parses. The check comes first because
 * malformed metadata would otherwise make the whole statement fail.
 */
const noted = (name: string) =>
  sql`iif(json_valid(${METADATA}), ${METADATA} -> ${sql.lit(name)}, NULL) AS ${sql.ref(name)}`;

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** One page of what happened in the vault. Whatever goes wrong, the answer is a list. */
export function executeActivitiesUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
): UiQueryResult<UiActivity> {
  try {
    return readActivities(db, filters, sorts, pagination);
  } catch (error) {
    logger.error("executeActivitiesUiQuery failed", { error });
    return { rows: [], total: 0, hasMore: false };
  }
}

function readActivities(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
): UiQueryResult<UiActivity> {
  // A limit of 0 becomes 1. A negative one has to be caught, since SQLite takes it for no limit at
  // all.
  const limit = Math.max(pagination.limit ?? DEFAULT_LIMIT, 1);
  const offset = Math.max(pagination.offset ?? 0, 0);
  const condition = buildActivityCondition(filters);
  const startedAt = performance.now();
  // Counts over the same tables and condition as the page below, without limit or offset, so that
  // hasMore can be told from it.
  const total = countRows(db, ACTIVITY_RECORDS, condition);
  const countedAt = performance.now();
  // Missing counts become 0, so the summary never prints null. Missing parts and the mark of a
  // repair are read from an update's metadata alone, whereas entries and leftOut may come from an
  // import or a delete too.
  const page = sql<ActivityRow>`
    SELECT ${sql.join(FIELDS)}, coalesce(eu.deleted_blocks, ed.deleted_blocks, 0) AS deletedBlocks,
      coalesce(er.reparsed_blocks, 0) AS reparsedBlocks, coalesce(ex.total_blocks, 0) AS exportedBlocks,
      coalesce(erh.datastores_succeeded, 0) AS datastoresSucceeded,
      iif(json_valid(eu.metadata), eu.metadata -> 'missingParts', NULL) AS missingParts,
      ${noted("entries")}, ${noted("leftOut")},
      iif(json_valid(eu.metadata), eu.metadata ->> 'trigger' LIKE 'reprocess%', NULL) AS isRepair
    FROM ${ACTIVITY_RECORDS} ${where(condition)}
    ORDER BY ${sql.join(buildActivityOrder(sorts))} LIMIT ${limit} OFFSET ${offset}`;
  const stored = db.all(page.compile(db.compose));
  const queriedAt = performance.now();
  const rows = stored.map(toActivity);
  logger.debug("executeActivitiesUiQuery timing", {
    countMs: toTenths(countedAt - startedAt),
    queryMs: toTenths(queriedAt - countedAt),
    transformMs: toTenths(performance.now() - queriedAt),
    rowCount: rows.length,
    total,
  });
  // Undefined on an empty page; spreading it then adds no cursor.
  const last = rows.at(-1);
  return {
    rows,
    total,
    hasMore: offset + rows.length < total,
    ...(last && { nextCursor: String(last._id) }),
  };
}

/**
 * The fields named here are taken out of the row, so that spreading it doesn't pass raw counts and
 * JSON text on to the window.
 */
function toActivity({
  deletedBlocks,
  reparsedBlocks,
  exportedBlocks,
  datastoresSucceeded,
  entries,
  missingParts,
  leftOut,
  isRepair,
  ...row
}: ActivityRow): UiActivity {
  const { eventType, datastoreName, addedBlocks, changedBlocks } = row;
  const summary = summarizeActivity(eventType, datastoreName, {
    addedBlocks,
    changedBlocks,
    deletedBlocks,
    reparsedBlocks,
    exportedBlocks,
    datastoresSucceeded,
  });
  // The row is spread first because the later ctime has to replace the stored number. The optional
  // fields are left out rather than set to null, and isRepair is there only when it is true.
  return {
    ...row,
    summary,
    ctime: new Date(row.ctime),
    vaultName: null,
    ...(entries !== null && { entries: JSON.parse(entries) as EntryChanges }),
    ...(missingParts !== null && { missingParts: JSON.parse(missingParts) as MissingParts }),
    ...(leftOut !== null && { leftOut: JSON.parse(leftOut) as NotedLeftOut }),
    ...(isRepair && { isRepair: true }),
  };
}

/**
 * Rounds to one decimal: 12.34 becomes 12.3.
 */
function toTenths(durationMs: number): number {
  return Math.round(durationMs * 10) / 10;
}
