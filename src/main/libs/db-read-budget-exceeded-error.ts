export type DbReadBudget = "maxRows" | "maxTotalChars";

/** A query gives more than its reader can hold. */
export class DbReadBudgetExceededError extends Error {
  override readonly name = "DbReadBudgetExceededError";
  readonly budget: DbReadBudget;
  /** With the row that was too much. */
  readonly rowsRead: number;

  constructor(budget: DbReadBudget, limit: number, rowsRead: number) {
    super(
      `DB read exceeded ${budget} budget (${limit}) after ${rowsRead} rows — refusing to materialize further to protect the process heap`,
    );
    this.budget = budget;
    this.rowsRead = rowsRead;
  }
}
