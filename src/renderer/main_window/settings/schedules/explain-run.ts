import { INTERRUPTED_RUN } from "../../../../../shared/scheduler/interrupted-run.ts";
import { findRefusal, REFUSALS } from "../../agents/find-refusal.ts";
import { MOST_IS_GONE } from "../../imports/describe-end.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import type { TaskRun } from "./tasks.ts";

/** How a run ended. What has a reason although it succeeded has done only a part of its work. */
export function nameEnd({ success, error: reason }: Pick<TaskRun, "success" | "error">) {
  if (success) return reason ? "Incomplete" : "Done";
  if (reason === INTERRUPTED_RUN) return "Interrupted";
  return findRefusal(reason ?? "") ? "Refused" : "Failed";
}

/** Why that was, in plain words. */
export function explainRun(reason: string): string {
  const refusal = findRefusal(reason);
  if (refusal) return `${REFUSALS[refusal].replace(/^./, (letter) => letter.toUpperCase())}.`;
  if (reason === INTERRUPTED_RUN) return "Kestrune was closed before it was done.";
  if (/^Import \S+ timed out/.test(reason)) {
    return "It took long, and went on by itself. How it ended stands under Imports.";
  }
  if (reason.startsWith("Import failed: Update-mode import plans to delete")) return MOST_IS_GONE;
  return explainBriefly(new Error(reason.replace(/^Import failed: /, "")));
}
