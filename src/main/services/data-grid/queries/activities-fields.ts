/*
 * Supplies the SQL fragments from which a query over the vault's activity is put together: the
 * joined tables, the condition, and the terms of the order. One map ties the names that a request
 * may use to SQL expressions, and both filters and sorts look their fields up in it. A name
 * outside the map is logged and skipped, so it neither fails the query nor reaches the SQL. Values
 * that may stand in several joined records are taken from the first one that has them.
 */
import { type RawBuilder, sql } from "kysely";
import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { buildLenientCondition } from "./lenient-condition.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { allOf, type MaybeCondition } from "./ui-filters.ts";
import { inDirection } from "./ui-sorts.ts";

const ENTITY = "activity-events";

/** The records that an event may have besides its own row, in the order in which they count. */
const DATASTORE_RECORDS = ["ei", "eu", "ed", "er", "ex"];

/**
 * The left joins keep an event that lacks a row of some kind. This expression calls firstOf while
 * the module loads, so DATASTORE_RECORDS has to be declared above it.
 */
export const ACTIVITY_RECORDS = sql`event AS e JOIN event_type AS et ON et._id = e.type
  LEFT JOIN event_import AS ei ON ei.event_id = e._id
  LEFT JOIN event_update AS eu ON eu.event_id = e._id
  LEFT JOIN event_delete AS ed ON ed.event_id = e._id
  LEFT JOIN event_reparse AS er ON er.event_id = e._id
  LEFT JOIN event_export AS ex ON ex.event_id = e._id
  LEFT JOIN event_rehydration AS erh ON erh.event_id = e._id
  LEFT JOIN datastore AS ds ON ds._id = ${firstOf((record) => `${record}.datastore`)}`;

/**
 * Leaves out bare events: without metadata, a rehydration or one of the five records there is
 * nothing to tell. Metadata of "{}" is enough to stay in.
 */
const HAS_CONTENT = sql<boolean>`(e.metadata IS NOT NULL OR erh.event_id IS NOT NULL
  OR ${firstOf((record) => `${record}.event_id`)} IS NOT NULL)`;

/** What filters and sorts may name. */
export const ACTIVITY_EVENTS_UI_TO_STORAGE_FIELD_MAP: Readonly<Record<string, RawBuilder<unknown>>> = {
  _id: sql`e._id`,
  guid: sql`e.guid`,
  eventType: sql`et.type`,
  ctime: sql`e.ctime`,
  datastoreName: sql`coalesce(ds.name, ${recorded("datastoreName")})`,
  datasourceName: recorded("datasourceName"),
  addedBlocks: sql`coalesce(ei.added_blocks, eu.added_blocks, 0)`,
  changedBlocks: sql`coalesce(eu.changed_blocks, 0)`,
  datastoreGuid: sql`coalesce(nullif(${firstOf((record) => `${record}.datastore_guid`)}, ''), ds.guid)`,
};

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

export function buildActivityCondition(filters: readonly UiFilter[]): MaybeCondition {
  // HAS_CONTENT stands first whatever the filters are, so the count and the page leave out the
  // same events.
  return allOf([HAS_CONTENT, ...filters.map(buildFilterCondition)]);
}

/** The terms of an ORDER BY. */
export function buildActivityOrder(sorts: readonly UiSort[]): RawBuilder<unknown>[] {
  // The order of the sorts is kept: the first counts most, and later ones only decide between
  // equals.
  const terms = sorts.flatMap(({ field, direction }) => {
    const expression = expressionOf(field);
    if (expression) return inDirection(expression, direction === "asc" ? "asc" : "desc");
    logger.warn("Cannot sort on unknown field", { field });
    return [];
  });
  // The newest come first where no usable sort is left. The id closes the order, since rows with
  // equal values could otherwise change places between two pages and be shown twice or not at all.
  return [...(terms.length > 0 ? terms : [sql`e.ctime DESC`]), sql`e._id DESC`];
}

function buildFilterCondition(filter: UiFilter): MaybeCondition {
  const { field } = filter;
  const expression = expressionOf(field);
  if (!expression) {
    logger.warn("Cannot filter on unknown field", { field });
    // No condition means that this filter narrows nothing; the others still apply.
    return undefined;
  }
  // Times are stored as milliseconds, so a Date has to become a number before it is compared. What
  // can't be read as a time is passed on as it is.
  const toStored = (value: unknown) => (field === "ctime" ? (toEpochMs(value) ?? value) : value);
  return buildLenientCondition(expression, { ...filter, entity: ENTITY, toStored }, logger);
}

function expressionOf(field: string): RawBuilder<unknown> | undefined {
  // A plain lookup would also find what objects inherit, such as "constructor", and put a function
  // where an expression belongs.
  return Object.hasOwn(ACTIVITY_EVENTS_UI_TO_STORAGE_FIELD_MAP, field)
    ? ACTIVITY_EVENTS_UI_TO_STORAGE_FIELD_MAP[field]
    : undefined;
}

function firstOf(toColumn: (record: string) => string): RawBuilder<unknown> {
  return sql`coalesce(${sql.join(DATASTORE_RECORDS.map((record) => sql.ref(toColumn(record))))})`;
}

/** A name that the event's records have kept, for things that may be gone since. */
function recorded(name: "datastoreName" | "datasourceName"): RawBuilder<string | null> {
  const texts = DATASTORE_RECORDS.map((record) => {
    const metadata = sql.ref(`${record}.metadata`);
    // SQLite raises an error when ->> meets malformed JSON, which would cost the whole list.
    // Without an ELSE, damaged or absent metadata gives NULL, and coalesce goes on to the next
    // record.
    return sql`CASE WHEN json_valid(${metadata}) THEN ${metadata} ->> ${sql.lit(name)} END`;
  });
  return sql`coalesce(${sql.join(texts)})`;
}
