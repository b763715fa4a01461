import type { Statement } from "better-sqlite3";
import { countChars } from "./count-chars.ts";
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
