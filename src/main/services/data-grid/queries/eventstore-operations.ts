/*
 * Answers a request for one page of operations from the event store's database. Filters and sorts
 * name fields as the interface knows them; a map turns these into columns, and a name it lacks is
 * logged and dropped before it can reach the SQL. The restriction to vaults and the filters form
 * one condition, which serves both the count and the page, so the total fits the rows. These are
 * then converted one by one with a blob reader that they share.
 */
import { performance } from "node:perf_hooks";
import { type RawBuilder, type SqlBool, sql } from "kysely";
import type { UiOperation } from "../../../../../shared/data-grid/ui-operation.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { EventBlobReader } from "../../event-store/event-blob-reader.ts";
import type { Operation } from "../../event-store/event-store-row.ts";
import { countRows } from "./count-rows.ts";
import { buildLenientCondition } from "./lenient-condition.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { toUiOperation } from "./to-ui-operation.ts";
import { allOf, type MaybeCondition, where } from "./ui-filters.ts";
import { inDirection } from "./ui-sorts.ts";

const ENTITY = "eventstore-operations";
const DEFAULT_LIMIT = 50;

/**
 * Whatever stands here can be both filtered and sorted by, so a new entry opens its column to
 * both.
 */
export const EVENTSTORE_OPS_UI_TO_STORAGE_FIELD_MAP: Readonly<Record<string, string>> = {
  _id: "correlation",
  operationType: "type",
  status: "status",
  summary: "summary",
  startedAt: "started_at",
  completedAt: "completed_at",
  duration: "duration_ms",
  vaultId: "vault_id",
  actor: "actor",
  interface: "interface",
  eventCount: "event_count",
};

/** For filters alone: whether an import of the inbox was cut off before it brought anything. */
const IS_LEFT_TO_INBOX = sql`(CASE WHEN type = 'import' AND status = 'failed' AND json_valid(data)
  THEN json_extract(data, '$.reason', '$.inboxDispatched', '$.datastoreId') = '["interrupted",true,null]'
  ELSE 0 END)`;

/**
 * Stored as epoch milliseconds, so the values of their filters are converted before they are
 * compared.
 */
const TIME_FIELDS = ["startedAt", "completedAt"];

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/**
 * One page of what the application did, as far as it concerns no vault or one of these. Whatever goes wrong, the answer
 * is a list.
 */
export function executeEventstoreOperationsUiQuery(
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
  vaultIds: readonly string[],
): UiQueryResult<UiOperation> {
  // Errors in counting, reading and converting all end here. To the caller a failure looks like a
  // list without operations; only the log tells them apart.
  try {
    return readOperations(
      db,
      allOf([concernsVaults(vaultIds), ...filters.map(toCondition)]),
      sorts,
      pagination,
    );
  } catch (error) {
    logger.error("executeEventstoreOperationsUiQuery failed", { error });
    return { rows: [], total: 0, hasMore: false };
  }
}

function readOperations(
  db: QueryConnection,
  condition: MaybeCondition,
  sorts: readonly UiSort[],
  pagination: UiPagination,
): UiQueryResult<UiOperation> {
  // At least 1, as SQLite takes a negative limit for none at all and would return the whole table.
  const limit = Math.max(pagination.limit ?? DEFAULT_LIMIT, 1);
  const offset = Math.max(pagination.offset ?? 0, 0);
  const startedAt = performance.now();
  const total = countRows(db, "operations", condition);
  const countedAt = performance.now();
  const page = sql<Operation>`SELECT * FROM operations ${where(condition)}
    ORDER BY ${sql.join(toOrder(sorts))} LIMIT ${limit} OFFSET ${offset}`;
  const stored = db.all(page.compile(db.compose));
  const queriedAt = performance.now();
  const blobs = new EventBlobReader(db.raw);
  const rows = stored.map((operation) => toUiOperation(operation, blobs));
  logger.debug("executeEventstoreOperationsUiQuery timing", {
    countMs: toTenths(countedAt - startedAt),
    queryMs: toTenths(queriedAt - countedAt),
    transformMs: toTenths(performance.now() - queriedAt),
    rowCount: rows.length,
    total,
  });
  const last = rows.at(-1);
  // With offset 50, 20 rows and a total of 70, 70 < 70 is false: this was the last page. An empty
  // page has no `nextCursor`.
  return { rows, total, hasMore: offset + rows.length < total, ...(last && { nextCursor: last._id }) };
}

// The plus sign keeps SQLite from collecting and sorting what it finds by vault: it reads the newest first.
function concernsVaults(vaultIds: readonly string[]): RawBuilder<SqlBool> {
  // NULL and the empty text both mean that no vault is concerned, and such rows pass even if
  // `vaultIds` is empty. The ids travel as one JSON parameter, however many there are.
  return sql`(coalesce(+vault_id, '') = '' OR +vault_id IN (SELECT value FROM json_each(${JSON.stringify(vaultIds)})))`;
}

function toCondition(filter: UiFilter): MaybeCondition {
  const { field } = filter;
  // `isLeftToInbox` has no column but an expression that gives 0 or 1. `columnOf` doesn't know it,
  // so it can't be sorted by.
  const column = field === "isLeftToInbox" ? IS_LEFT_TO_INBOX : columnOf(field);
  if (!column) {
    logger.warn("Skipping filter on disallowed column", { field });
    return undefined;
  }
  // A time that can't be converted is passed on as it came.
  const toStored = (value: unknown) => (TIME_FIELDS.includes(field) ? (toEpochMs(value) ?? value) : value);
  return buildLenientCondition(column, { ...filter, entity: ENTITY, toStored }, logger);
}

function toOrder(sorts: readonly UiSort[]): RawBuilder<unknown>[] {
  const terms = sorts.flatMap(({ field, direction }) => {
    const column = columnOf(field);
    if (column) return inDirection(column, direction === "asc" ? "asc" : "desc");
    logger.warn("Skipping sort on disallowed column", { field });
    return [];
  });
  // The newest come first only if no usable sort is left. `rowid` settles ties in either case;
  // without it, rows with equal values could change places between two pages and be shown twice or
  // not at all.
  return [...(terms.length > 0 ? terms : [sql`started_at DESC`]), sql`rowid DESC`];
}

function columnOf(field: string): RawBuilder<unknown> | undefined {
  // Only own keys count, as a plain object also answers to inherited names such as `constructor`.
  return Object.hasOwn(EVENTSTORE_OPS_UI_TO_STORAGE_FIELD_MAP, field)
    ? sql.ref(EVENTSTORE_OPS_UI_TO_STORAGE_FIELD_MAP[field]!)
    : undefined;
}

function toTenths(durationMs: number): number {
  // 12.34 becomes 12.3.
  return Math.round(durationMs * 10) / 10;
}
