import { type Expression, type RawBuilder, type SqlBool, sql } from "kysely";
import type { TableDefinition } from "../tables/table-definition.ts";
import { ignoreShortWords } from "./ignore-short-words.ts";
import { type FtsNormalization, normalizeFtsOperatorQuery } from "./normalize-fts-operator-query.ts";
import { quoteFtsText } from "./quote-fts-text.ts";

/** Whether the text is looked for as it stands or may hold operators, phrases and beginnings of words. */
export type FtsQueryMode = "phrase" | "operator";

export interface FtsConditions {
  /** Rows that match worse, that is with a higher rank, are left out. */
  readonly minRank?: number;
  /** A further condition on the source table's columns, with bound values. */
  readonly where?: Expression<SqlBool>;
  /** "_id" where none is named. */
  readonly sourceJoinColumn?: string;
  /** "rowid" where none is named. */
  readonly ftsJoinColumn?: string;
}

export interface FtsExpression {
  readonly expression: string;
  readonly normalizations: readonly FtsNormalization[];
}

export function buildFtsExpression(query: string, mode: FtsQueryMode = "phrase"): FtsExpression {
  // A zero character would end the expression.
  const text = query.replaceAll("\0", " ").trim();
  if (mode === "phrase") return { expression: quoteFtsText(text), normalizations: [] };
  const { expression, normalizations } = normalizeFtsOperatorQuery(text);
  return { expression: ignoreShortWords(expression), normalizations };
}

/** The part of a statement that says which rows match. */
export function matchingRows(
  ftsTable: string,
  sourceTable: TableDefinition | undefined,
  expression: string,
  { minRank, where, sourceJoinColumn = "_id", ftsJoinColumn = "rowid" }: FtsConditions,
): RawBuilder<unknown> {
  const index = sql.table(ftsTable);
  const source = sourceTable
    ? sql`JOIN ${sql.table(sourceTable.name)}
        ON ${sql.ref(`${sourceTable.name}.${sourceJoinColumn}`)} = ${sql.ref(`${ftsTable}.${ftsJoinColumn}`)}`
    : sql``;
  const conditions = [sql`${index} MATCH ${expression}`];
  if (minRank !== undefined) conditions.push(sql`${index}.rank <= ${minRank}`);
  if (where) conditions.push(sql`(${where})`);
  return sql`FROM ${index} ${source} WHERE ${sql.join(conditions, sql` AND `)}`;
}
