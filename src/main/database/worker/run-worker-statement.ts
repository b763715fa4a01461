/*
 * Executes one SQL statement and brings reads and writes into the same result shape. Without a
 * span callback it goes straight to `runPrepared`; with one, success and failure both end in a
 * single report, and a failure is then thrown on.
 */
import type Database from "better-sqlite3";
import { messageOf } from "../../libs/message-of.ts";
import {
  type StatementOperation,
  type StatementSpan,
  startTimeSpan,
  type WorkerDbInstrumentation,
} from "./worker-db-instrumentation.ts";

export interface WorkerQueryResult<Row = Record<string, unknown>> {
  rows: Row[];
  /** 0 for a statement that returns rows, as is `lastInsertRowid`. */
  changes: number;
  lastInsertRowid: number | bigint;
}

export interface WorkerStatement {
  readonly sql: string;
  readonly args?: readonly unknown[];
}

const PREVIEW_CHARS = 240;

/** Runs a statement and, only when somebody wants to know, measures it. */
export function runWorkerStatement(
  { sql, args = [] }: WorkerStatement,
  prepare: (sql: string) => Database.Statement,
  operation: StatementOperation,
  instrumentation?: WorkerDbInstrumentation,
): WorkerQueryResult {
  if (!instrumentation?.onStatementSpan) return runPrepared(prepare(sql), args);

  const endTimeSpan = startTimeSpan(instrumentation);
  // Declared outside the `try` so that a report can tell whether the statement reads even if
  // running it failed. It stays undefined when compiling fails, which is reported as `reader:
  // false`.
  let statement: Database.Statement | undefined;
  const report = (outcome: Pick<StatementSpan, "rowCount" | "changes" | "errorMessage">) => {
    // White space is joined before the cut, so line breaks and indentation don't use up the
    // preview. From `select\n  1` come the preview `select 1` and the kind `SELECT`.
    const sqlPreview = sql.replace(/\s+/g, " ").trim().slice(0, PREVIEW_CHARS);
    instrumentation.onStatementSpan?.({
      operation,
      sqlPreview,
      sqlKind: sqlPreview.split(" ", 1)[0]!.toUpperCase(),
      argsCount: args.length,
      reader: statement?.reader ?? false,
      ...outcome,
      ...endTimeSpan(),
    });
  };
  let result: WorkerQueryResult;
  try {
    statement = prepare(sql);
    result = runPrepared(statement, args);
  } catch (error) {
    report({ rowCount: 0, changes: 0, errorMessage: messageOf(error) });
    throw error;
  }
  // Stands after the `try`, so an error thrown by the callback isn't reported as a failure of the
  // statement.
  report({ rowCount: result.rows.length, changes: result.changes });
  return result;
}

function runPrepared(statement: Database.Statement, args: readonly unknown[]): WorkerQueryResult {
  // better-sqlite3 refuses `run` for statements that return rows and `all` for those that don't.
  // An `INSERT ... RETURNING` counts as a reader, so its `changes` is 0 here.
  if (statement.reader) {
    const rows = statement.all(args) as Record<string, unknown>[];
    return { rows, changes: 0, lastInsertRowid: 0 };
  }
  const { changes, lastInsertRowid } = statement.run(args);
  return { rows: [], changes, lastInsertRowid };
}
