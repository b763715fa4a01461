import type { DatabaseSync, SQLOutputValue } from "node:sqlite";
import { messageOf } from "../../../../libs/message-of.ts";
import { NOTHING_READS_ON, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { keepOutermostLevel } from "../generated-sql/keep-outermost-level.ts";
import { openScopedVault, SECRET_NAME } from "./open-scoped-vault.ts";
import type { ResultRow, ScopedQuery, ScopedQueryMessage } from "./scoped-query.ts";

/** In characters, of all rows together. Much less than that is shown to a model. */
const MAX_RESULT_LENGTH = 4_000_000;
const MAX_TEXT_LENGTH = 20_000;

/** May take for ever: nothing but the end of the process stops a statement. */
export function answerScopedQuery(query: ScopedQuery, tell: (message: ScopedQueryMessage) => void): void {
  try {
    if (/;\s*[^\s;]/.test(keepOutermostLevel(query.sql))) {
      throw new Error("The supplied SQL string contains more than one statement");
    }
    tell({ totalCount: tellRows(query, tell) });
  } catch (error) {
    tell({ error: messageOf(error).replaceAll(SECRET_NAME, "") });
  }
}

/** Lets go of the vault's file before anybody hears that this is all. */
function tellRows(query: ScopedQuery, tell: (message: ScopedQueryMessage) => void): number | undefined {
  const database = openScopedVault(query);
  try {
    const rows = readRows(database, query.sql, query.parameters);
    tell({ rows, blockIds: findBlocks(database, rows) });
    return count(database, query.countSql, query.parameters);
  } finally {
    database.close();
  }
}

function readRows(database: DatabaseSync, sql: string, parameters: ScopedQuery["parameters"]): ResultRow[] {
  let room = MAX_RESULT_LENGTH;
  const shorten = (value: SQLOutputValue) => {
    if (typeof value === "number" || value === null) return value;
    if (typeof value === "bigint") return Number(value);
    if (typeof value !== "string") return "";
    const most = Math.min(MAX_TEXT_LENGTH, room);
    room -= Math.min(value.length, most);
    return tellPart(value, { most, readsOn: NOTHING_READS_ON });
  };
  const rows: ResultRow[] = [];
  for (const row of database.prepare(sql).iterate(...parameters)) {
    rows.push(Object.fromEntries(Object.entries(row).map(([name, value]) => [name, shorten(value)])));
  }
  return rows;
}

function findBlocks(database: DatabaseSync, rows: readonly ResultRow[]): number[] {
  const find = database.prepare("SELECT _id FROM block WHERE _id = ?");
  return rows.flatMap(({ _id: id }) => (typeof id === "number" && find.get(id) ? id : []));
}

function count(
  database: DatabaseSync,
  countSql: string,
  parameters: ScopedQuery["parameters"],
): number | undefined {
  try {
    const total = database.prepare(countSql).get(...parameters)?.count;
    return typeof total === "number" ? total : undefined;
  } catch {
    // Not every statement has a form that counts.
    return undefined;
  }
}
