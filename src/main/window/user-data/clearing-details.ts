import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { messageOf } from "../../libs/message-of.ts";

/** What was done for a category so far, by the names under which it is reported. */
export type ClearingDetails = Record<string, unknown>;

/** Runs a category's steps. Whatever they don't expect becomes the category's failure, with what was done before. */
export async function clearWithDetails(
  subject: string,
  steps: (details: ClearingDetails) => Promise<Omit<ClearCategoryResult, "details">>,
): Promise<ClearCategoryResult> {
  const details: ClearingDetails = {};
  try {
    return { ...(await steps(details)), details };
  } catch (error) {
    return { success: false, error: `Failed to clear ${subject}: ${messageOf(error)}`, details };
  }
}

/** A category goes on after a failed step and tells all failures in the end. */
export async function attemptStep(
  errors: string[],
  failure: string,
  step: () => void | Promise<void>,
): Promise<void> {
  try {
    await step();
  } catch (error) {
    errors.push(`${failure}: ${messageOf(error)}`);
  }
}
