import { CompiledQuery, sql } from "kysely";
import { UI_FILTER_OPERATORS, type UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  BLOCK_ENTITY,
  isTimeColumn,
  type TableQueryConfig,
  UI_TO_STORAGE_FIELD_MAP,
} from "./block-entity.ts";
import { buildBlockScope, isBlockFilterField } from "./block-filters.ts";
import { blocksBy } from "./blocks-by.ts";
import { DATASOURCE_ENTITY, DATASOURCE_UI_TO_STORAGE_FIELD_MAP } from "./datasource-list.ts";
import { DATASTORE_ENTITY, DATASTORE_UI_TO_STORAGE_FIELD_MAP } from "./datastore-list.ts";
import { buildGroupOrderByClause, buildGroupWhereClause, type SqlClause } from "./group-clauses.ts";
import { readSummary } from "./read-summary.ts";
import { columnOf, toColumnFilters } from "./table-fields.ts";
import { timeOrNull } from "./time-condition.ts";
import { where } from "./ui-filters.ts";

export interface GroupQuery {
  readonly db: QueryConnection;
  readonly entity: string;
  readonly groupField: string;
  readonly filters: readonly UiFilter[];
  readonly groupSort?: string | undefined;
}

export interface GroupCounts {
  readonly groups: readonly { readonly value: unknown; readonly count: number }[];
  readonly totalGroups: number;
}

interface GroupQueryEntity {
  readonly fields: Readonly<Record<string, string>>;
  readonly config: TableQueryConfig;
}

const ENTITIES = new Map<string, GroupQueryEntity>([
  ["blocks", { fields: UI_TO_STORAGE_FIELD_MAP, config: BLOCK_ENTITY }],
  ["datasources", { fields: DATASOURCE_UI_TO_STORAGE_FIELD_MAP, config: DATASOURCE_ENTITY }],
  ["datastores", { fields: DATASTORE_UI_TO_STORAGE_FIELD_MAP, config: DATASTORE_ENTITY }],
]);
const LOG_TAG = "[GroupQuery]";

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

export function getGroupQueryEntityConfig(entity: string): GroupQueryEntity | undefined {
  return ENTITIES.get(entity);
}

/** Counts an entity's rows by the values of one field. */
export function executeGroupQuery({ db, entity, groupField, filters, groupSort }: GroupQuery): GroupCounts {
  const queried = getGroupQueryEntityConfig(entity);
  if (!queried) throw new Error(`${LOG_TAG} Unsupported entity: ${entity}`);
  const { allowedColumns } = queried.config;
  const column = findColumn(groupField, queried);
  if (column === undefined) {
    const allowed = allowedColumns.join(", ");
    throw new Error(
      `${LOG_TAG} Invalid group field: ${groupField}. Allowed fields for ${entity}: ${allowed}`,
    );
  }
  const isOfBlocks = entity === "blocks";
  const rows = isOfBlocks ? findBlocks(db, filters) : findRows(queried, filters);
  const isTime = isOfBlocks && isTimeColumn(column);
  const value = isTime ? timeOrNull(column) : column;
  const query = CompiledQuery.raw(
    `SELECT ${value} AS value, count(*) AS count FROM ${rows.sql}
     GROUP BY ${column} ${buildGroupOrderByClause(groupSort, value)} ${isTime ? "NULLS LAST" : ""}`,
    [...rows.parameters],
  ) as CompiledQuery<{ value: unknown; count: number }>;
  const groups = readSummary(db, query);
  return { groups, totalGroups: groups.length };
}

function findColumn(field: string, { fields, config }: GroupQueryEntity): string | undefined {
  const column = columnOf(field, fields);
  return column !== undefined && config.allowedColumns.includes(column) ? column : undefined;
}

/** Those that the list shows for the same filters. */
function findBlocks(db: QueryConnection, filters: readonly UiFilter[]): SqlClause {
  const { search, index } = buildBlockScope(db, filters.filter(isApplicableToBlocks));
  return sql`${blocksBy(index)} ${where(search)}`.compile(db.compose);
}

function isApplicableToBlocks({ field, operator }: UiFilter): boolean {
  if (!isBlockFilterField(field)) {
    logger.warn("Skipping filter on unmapped field", { field });
    return false;
  }
  const isKnown = (UI_FILTER_OPERATORS as readonly string[]).includes(operator);
  if (!isKnown) logger.warn("Unsupported operator", { operator });
  return isKnown;
}

function findRows(queried: GroupQueryEntity, filters: readonly UiFilter[]): SqlClause {
  const { sql: condition, parameters } = buildGroupWhereClause(mapFilters(filters, queried));
  return { sql: `${queried.config.table.name} ${condition}`, parameters };
}

function mapFilters(filters: readonly UiFilter[], queried: GroupQueryEntity): UiFilter[] {
  const mapped = filters.filter(({ field }) => {
    if (findColumn(field, queried) !== undefined) return true;
    logger.warn("Skipping filter on unmapped field", { field });
    return false;
  });
  return toColumnFilters(mapped, queried.fields);
}
