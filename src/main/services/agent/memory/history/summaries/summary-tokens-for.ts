import { CHECKPOINT_BUDGET_RATIO } from "../checkpoints/summary-checkpoint-options.ts";
import { DEFAULT_SUMMARY_TOKENS } from "./build-fork-summary-preview.ts";

/** How long the summaries of a history may become. The rest of their room is for the turns that come before the next one. */
export function summaryTokensFor(historyBudget: number): number {
  return Math.min(DEFAULT_SUMMARY_TOKENS, Math.ceil((historyBudget * CHECKPOINT_BUDGET_RATIO) / 2));
}
