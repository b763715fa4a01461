import type { Statement } from "better-sqlite3";
import { type DbReadBudget, DbReadBudgetExceededError } from "./db-read-budget-exceeded-error.ts";

/** Gives a query's rows one at a time, and fails instead of giving the row with which a budget is exceeded. */
export function* iterateRowsWithinBudget<Row>(
  statement: Pick<Statement<unknown[], Row>, "iterate">,
  params: readonly unknown[] = [],
  { maxRows, maxTotalChars }: Partial<Record<DbReadBudget, number>> = {},
): Generator<Row, void, undefined> {
  let rowsRead = 0;
  let totalChars = 0;
  for (const row of statement.iterate(...params)) {
    rowsRead += 1;
    if (maxRows !== undefined && rowsRead > maxRows) {
      throw new DbReadBudgetExceededError("maxRows", maxRows, rowsRead);
    }
    if (maxTotalChars !== undefined) {
      totalChars += countChars(row);
      if (totalChars > maxTotalChars) {
        throw new DbReadBudgetExceededError("maxTotalChars", maxTotalChars, rowsRead);
      }
    }
    yield row;
  }
}

/** Texts and bytes are what makes rows large. */
function countChars(row: unknown): number {
  if (typeof row === "string" || row instanceof Uint8Array) return row.length;
  if (typeof row !== "object" || row === null) return 0;
  return Object.values(row).reduce((sum: number, value: unknown) => sum + countChars(value), 0);
}
