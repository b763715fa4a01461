/*
 * Filters the contributions to a prompt and copies four fields of those that are left. If none is
 * left the result is undefined and not an empty list, so the caller can leave out the whole layer.
 */
import type { PromptContribution } from "../../../../../shared/observability/thread-context-budget.ts";
import { isRecord, type PlainRecord, recordOf } from "../../../../../shared/values.ts";
import { onlyPresent, textOrUndefined } from "./read-fields.ts";

/** Those parts of the prompt that were cut, or that point to a document. */
export function projectPromptLayer(
  prompt: unknown,
): { readonly contributions: readonly PromptContribution[] } | undefined {
  const { contributions } = recordOf(prompt);
  const noted = Array.isArray(contributions) ? contributions.filter(isNoteworthy) : [];
  return noted.length > 0 ? { contributions: noted.map(projectContribution) } : undefined;
}

/**
 * One text in either field is enough, and an empty one counts too.
 */
const isNoteworthy = (contribution: unknown): contribution is PlainRecord =>
  isRecord(contribution) &&
  [contribution.truncationReason, contribution.documentViewId].some((value) => typeof value === "string");

/**
 * A token estimate that is no number is left out here, not shown as 0 as in the budget's counts.
 */
const projectContribution = (contribution: PlainRecord): PromptContribution =>
  onlyPresent({
    tier: textOrUndefined(contribution.tier),
    documentViewId: textOrUndefined(contribution.documentViewId),
    truncationReason: textOrUndefined(contribution.truncationReason),
    tokenEstimate: typeof contribution.tokenEstimate === "number" ? contribution.tokenEstimate : undefined,
  });
