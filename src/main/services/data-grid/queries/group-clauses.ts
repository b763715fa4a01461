/*
 * Builds the WHERE and ORDER BY parts of queries that group rows. Column names go into the SQL as
 * they stand, values only as parameters beside their placeholders. Each filter becomes one small
 * clause, and the clauses are joined with AND while their parameters are strung together in the
 * same order, on which the binding depends. A filter with an unknown operator is logged and
 * dropped, which widens the result.
 */
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { asBound } from "./ui-filters.ts";

/**
 * An empty `sql` without parameters restricts nothing and can be put into a query as it is.
 */
export interface SqlClause {
  readonly sql: string;
  /** The values of its placeholders, in order. */
  readonly parameters: readonly unknown[];
}

const COMPARISONS: Readonly<Record<string, string>> = {
  eq: "=",
  neq: "!=",
  gt: ">",
  gte: ">=",
  lt: "<",
  lte: "<=",
};

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** The filters name columns, which the caller has checked. Wildcards in their texts keep their meaning. */
export function buildGroupWhereClause(filters: readonly UiFilter[]): SqlClause {
  // For `a eq 1` and `b in [2, 3]` this leads to `WHERE a = ? AND b IN (?, ?)` with 1, 2, 3.
  // Dropped filters have to go before the join, or an AND would stand without a condition.
  const conditions = filters.map(buildCondition).filter((condition) => condition !== undefined);
  if (conditions.length === 0) return { sql: "", parameters: [] };
  return {
    sql: `WHERE ${conditions.map(({ sql }) => sql).join(" AND ")}`,
    parameters: conditions.flatMap(({ parameters }) => parameters),
  };
}

/** The size of a group goes by the name of `count`. */
export function buildGroupOrderByClause(groupSort: string | undefined, column: string): string {
  // Groups of equal size are ordered by the column, so their order is settled. Any other value,
  // undefined too, sorts by the column upwards.
  switch (groupSort) {
    case "desc":
      return `ORDER BY ${column} DESC`;
    case "count-asc":
      return `ORDER BY count ASC, ${column} ASC`;
    case "count-desc":
      return `ORDER BY count DESC, ${column} ASC`;
    default:
      return `ORDER BY ${column} ASC`;
  }
}

function buildCondition({ field, operator, value }: UiFilter): SqlClause | undefined {
  // Only own keys count, so an operator called `constructor` ends in the warning below.
  if (Object.hasOwn(COMPARISONS, operator)) return compare(field, COMPARISONS[operator]!, value);
  switch (operator) {
    case "isNull":
      return { sql: `${field} IS NULL`, parameters: [] };
    case "isNotNull":
      return { sql: `${field} IS NOT NULL`, parameters: [] };
    case "contains":
      return compare(field, "LIKE", `%${value}%`);
    case "startsWith":
      return compare(field, "LIKE", `${value}%`);
    case "endsWith":
      return compare(field, "LIKE", `%${value}`);
    case "in":
      // A value that is no list is compared as a single one.
      return Array.isArray(value) ? compareWithList(field, "IN", value) : compare(field, "=", value);
    case "nin":
      return Array.isArray(value) ? compareWithList(field, "NOT IN", value) : compare(field, "!=", value);
    default:
      logger.warn("Unsupported operator", { operator });
      return undefined;
  }
}

function compare(column: string, operator: string, value: unknown): SqlClause {
  return { sql: `${column} ${operator} ?`, parameters: [toStored(value)] };
}

/**
 * One placeholder for each value. An empty list gives `IN ()`, which SQLite accepts: no row passes
 * it, and every row passes `NOT IN ()`.
 */
function compareWithList(column: string, operator: string, values: readonly unknown[]): SqlClause {
  return {
    sql: `${column} ${operator} (${values.map(() => "?").join(", ")})`,
    parameters: values.map(toStored),
  };
}

/**
 * Dates are compared as epoch milliseconds, in lists as well as alone.
 */
function toStored(value: unknown): unknown {
  return asBound(value, (date) => date.getTime());
}
