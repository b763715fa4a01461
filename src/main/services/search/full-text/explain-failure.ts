/*
 * Runs search work and turns what it throws into a `DatabaseAPIError` whose code names the failed
 * task.
 */
import { DatabaseAPIError } from "../../../database/database-errors.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** Says what failed, unless the failure says so itself. */
export function explainFailure<Result>(task: "search" | "count", work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    // Rethrown as it is, so a more specific code and message survive.
    if (error instanceof DatabaseAPIError) throw error;
    const code = task === "search" ? "FTS_SEARCH_ERROR" : "FTS_COUNT_ERROR";
    throw new DatabaseAPIError(`FTS5 ${task} failed: ${messageOf(error)}`, code, error);
  }
}
