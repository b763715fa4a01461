import { type RawBuilder, type SqlBool, sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { TableDefinition } from "../../../database/tables/table-definition.ts";
import { InvalidFilterColumnError, UnsupportedFilterOperatorError } from "./query-errors.ts";

export type SqlCondition = RawBuilder<SqlBool>;
/** None where a filter or a list of them says nothing: every row passes. */
export type MaybeCondition = SqlCondition | undefined;

/** The filters name columns of the table, which goes by its own name in the query. */
export function buildWhereClause(
  table: TableDefinition,
  filters: readonly UiFilter[],
  allowedColumns: readonly string[],
): MaybeCondition {
  return allOf(filters.map((filter) => buildColumnCondition(table, filter, allowedColumns)));
}

/** Unlike filters on columns, those with an unknown operator say nothing. */
export function buildExpressionCondition(
  expression: RawBuilder<unknown>,
  { operator, value }: UiFilter,
): MaybeCondition {
  return CONDITIONS[operator]?.(expression, asBound(value, toIsoText));
}

/** For expressions whose values are texts of a fixed list: a filter may name one of them or several. */
export function buildStatusListCondition(expression: RawBuilder<unknown>, filter: UiFilter): MaybeCondition {
  const listOperator = { eq: "in", neq: "nin" }[filter.operator] ?? filter.operator;
  if (listOperator !== "in" && listOperator !== "nin") return buildExpressionCondition(expression, filter);
  const statuses = [filter.value].flat().filter((status) => typeof status === "string");
  return CONDITIONS[listOperator]?.(expression, statuses);
}

/** Whether it compares texts, whatever a column holds. */
export function isTextOperator(operator: string): boolean {
  return ["contains", "startsWith", "endsWith"].includes(operator);
}

/** Holds where all of them do. */
export function allOf(conditions: readonly MaybeCondition[]): MaybeCondition {
  const stated = conditions.filter((condition) => condition !== undefined);
  return stated.length > 0 ? sql<SqlBool>`(${sql.join(stated, sql` AND `)})` : undefined;
}

/** Holds where one of them does, of which there is at least one. */
export function anyOf(conditions: readonly MaybeCondition[]): MaybeCondition {
  const stated = conditions.filter((condition) => condition !== undefined);
  return sql<SqlBool>`(${sql.join(stated, sql` OR `)})`;
}

/** For lists of any length: SQLite takes only so many parameters. */
export function isAmong(value: string, list: readonly unknown[]): SqlCondition {
  return sql`${sql.ref(value)} IN (SELECT value FROM json_each(${JSON.stringify(list)}))`;
}

/** None for an empty list, which says nothing. */
export function isNotAmong(value: string, list: readonly unknown[]): MaybeCondition {
  return list.length > 0 ? sql`NOT ${isAmong(value, list)}` : undefined;
}

/** The WHERE clause of a condition, or nothing. */
export function where(condition: MaybeCondition): RawBuilder<unknown> {
  return condition ? sql`WHERE ${condition}` : sql``;
}

function buildColumnCondition(
  table: TableDefinition,
  { field, operator, value }: UiFilter,
  allowedColumns: readonly string[],
): MaybeCondition {
  if (!allowedColumns.includes(field) || !Object.hasOwn(table.columns, field)) {
    throw new InvalidFilterColumnError(field, allowedColumns);
  }
  const buildCondition = CONDITIONS[operator];
  if (!buildCondition) throw new UnsupportedFilterOperatorError(operator);
  const storeDate = table.columns[field]?.type === "TEXT" ? toIsoText : (date: Date) => date.getTime();
  return buildCondition(sql.ref(`${table.name}.${field}`), asBound(value, storeDate));
}

const MOST_PARAMETERS = 1000;

type BuildCondition = (column: RawBuilder<unknown>, value: unknown) => MaybeCondition;

// A map, since operators come from outside: an object would also know "constructor".
const CONDITIONS: Readonly<Record<string, BuildCondition>> = Object.assign(Object.create(null), {
  eq: (column, value) => sql`${column} = ${value}`,
  neq: (column, value) => sql`${column} <> ${value}`,
  gt: (column, value) => sql`${column} > ${value}`,
  gte: (column, value) => sql`${column} >= ${value}`,
  lt: (column, value) => sql`${column} < ${value}`,
  lte: (column, value) => sql`${column} <= ${value}`,
  in: (column, value) => (isFilledList(value) ? sql`${column} IN (${listOf(value)})` : undefined),
  nin: (column, value) => (isFilledList(value) ? sql`${column} NOT IN (${listOf(value)})` : undefined),
  contains: (column, value) => like(column, value, (text) => `%${text}%`),
  startsWith: (column, value) => like(column, value, (text) => `${text}%`),
  endsWith: (column, value) => like(column, value, (text) => `%${text}`),
  between: (column, value) =>
    Array.isArray(value) && value.length === 2
      ? sql`${column} BETWEEN ${value[0]} AND ${value[1]}`
      : undefined,
  isNull: (column) => sql`${column} IS NULL`,
  isNotNull: (column) => sql`${column} IS NOT NULL`,
} satisfies Record<string, BuildCondition>);

function like(
  column: RawBuilder<unknown>,
  value: unknown,
  toPattern: (text: string) => string,
): MaybeCondition {
  if (typeof value !== "string") return undefined;
  return sql`${column} LIKE ${toPattern(value.replace(/[\\%_]/g, "\\$&"))} ESCAPE '\\'`;
}

/** SQLite takes only so many parameters, and people select all entries of a source. */
function listOf(values: readonly unknown[]): RawBuilder<unknown> {
  if (values.length <= MOST_PARAMETERS) return sql.join(values);
  return sql`SELECT value FROM json_each(${JSON.stringify(values)})`;
}

function isFilledList(value: unknown): value is readonly unknown[] {
  return Array.isArray(value) && value.length > 0;
}

// SQLite takes numbers, texts and null.
export function asBound(value: unknown, storeDate: (date: Date) => unknown): unknown {
  if (Array.isArray(value)) return value.map((each) => asBound(each, storeDate));
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? null : storeDate(value);
  if (typeof value === "boolean") return Number(value);
  if (typeof value === "object" && value !== null) return JSON.stringify(value);
  return value ?? null;
}

function toIsoText(date: Date): string {
  return date.toISOString();
}
