/*
 * Chooses which finished summaries go into a history with limited tokens. Those inside a longer
 * stretch are left out of both lists; the rest are taken in the given order as long as they fit,
 * and what does not fit is listed with a reason.
 */
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { type CheckpointEntry, type OmittedCheckpointEntry, toCheckpointEntry } from "../hydrated-history.ts";
import { isBefore } from "../message-position.ts";
import { endOf, type SummaryCheckpoint, startOf } from "./summary-checkpoint.ts";

export interface SelectedSummaries {
  /** The oldest first. */
  readonly checkpoints: readonly SummaryCheckpoint[];
  readonly tokenEstimate: number;
  readonly selected: readonly CheckpointEntry[];
  readonly omitted: readonly OmittedCheckpointEntry[];
}

export const NO_SUMMARIES: SelectedSummaries = {
  checkpoints: [],
  tokenEstimate: 0,
  selected: [],
  omitted: [],
};

/** Those that fit the budget, the oldest first. */
export function selectSummaries(ready: readonly SummaryCheckpoint[], budget: number): SelectedSummaries {
  const checkpoints: SummaryCheckpoint[] = [];
  const selected: CheckpointEntry[] = [];
  const omitted: OmittedCheckpointEntry[] = [];
  let tokenEstimate = 0;
  for (const checkpoint of ready) {
    if (isPartOfAnother(checkpoint, ready)) continue;
    // A stored count of zero says nothing about the size, so the text is measured instead.
    const cost = checkpoint.tokenCount > 0 ? checkpoint.tokenCount : estimateTokens(checkpoint.summary ?? "");
    const entry = toCheckpointEntry(checkpoint, cost);
    // A later, smaller one can still fit: with a budget of 100, costs of 60, 50 and 30 select the
    // first and third, 90 in all.
    if (tokenEstimate + cost > budget) {
      omitted.push({ ...entry, reason: "budget_exhausted" });
      continue;
    }
    tokenEstimate += cost;
    checkpoints.push(checkpoint);
    selected.push(entry);
  }
  return { checkpoints, tokenEstimate, selected, omitted };
}

// A summary that was begun earlier can be ready later than one that says more.
function isPartOfAnother(checkpoint: SummaryCheckpoint, ready: readonly SummaryCheckpoint[]): boolean {
  // The count must be strictly larger, or a checkpoint would be part of itself and two equal ones
  // would drop each other.
  return ready.some(
    (other) =>
      other.coveredMessageCount > checkpoint.coveredMessageCount &&
      !isBefore(startOf(checkpoint), startOf(other)) &&
      !isBefore(endOf(other), endOf(checkpoint)),
  );
}
