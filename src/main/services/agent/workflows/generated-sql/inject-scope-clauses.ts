import { keepOutermostLevel } from "./keep-outermost-level.ts";
import type { SqlParameter, WhereClausePart } from "./where-clause-part.ts";

interface ScopePlace {
  /** Where the statement's own condition begins. */
  readonly conditionStart: number | undefined;
  /** Where that, or what comes before it, ends: never behind a comment, which would swallow what is added. */
  readonly end: number;
}

/** Has the statement give only what each of the parts allows. */
export function injectScopeClauses(sql: string, parts: readonly WhereClausePart[]): string {
  if (parts.length === 0) return sql;
  const scope = parts.map(({ clause }) => `(${clause})`).join(" AND ");
  const { conditionStart, end } = findScopePlace(sql);
  const rest = sql.slice(end);
  const separator = rest === "" || /^\s/.test(rest) ? "" : " ";
  if (conditionStart === undefined) return `${sql.slice(0, end)} WHERE ${scope}${separator}${rest}`;
  const condition = sql.slice(conditionStart, end).trimStart();
  return `${sql.slice(0, conditionStart)} (${condition}) AND ${scope}${separator}${rest}`;
}

/** The values of the statement with the injected parts, in the order of their placeholders. */
export function injectScopeParameters(
  sql: string,
  parameters: readonly SqlParameter[],
  parts: readonly WhereClausePart[],
): SqlParameter[] {
  const before = countPlaceholders(sql.slice(0, findScopePlace(sql).end));
  return [
    ...parameters.slice(0, before),
    ...parts.flatMap(({ params }) => params),
    ...parameters.slice(before),
  ];
}

export function placeholdersMatchParameters(sql: string, parameters: readonly unknown[]): boolean {
  return countPlaceholders(sql) === parameters.length;
}

export function countPlaceholders(sql: string): number {
  return sql.split("?").length - 1;
}

function findScopePlace(sql: string): ScopePlace {
  const outermost = keepOutermostLevel(sql);
  const next = outermost.search(/\b(?:ORDER\s+BY|GROUP\s+BY|LIMIT)\b/i);
  const before = next === -1 ? outermost.replace(/[\s;]+$/, "") : outermost.slice(0, next);
  const where = /\bWHERE\b/i.exec(before);
  return { conditionStart: where ? where.index + where[0].length : undefined, end: before.trimEnd().length };
}
