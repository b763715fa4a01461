import type { UiOperation } from "../../../../shared/data-grid/ui-operation.ts";
import { describeMissing } from "../../../../shared/exports/describe-missing.ts";
import type { Tone } from "../primitives/badge.tsx";
import { inPlainWords } from "../problems/explain-file-trouble.ts";
import type { ExportRun } from "./export-run.ts";

export type ExportEnd = Pick<ExportRun, "state" | "missingDocuments" | "missingFiles" | "problems">;

export interface DescribedExportEnd {
  /** Nothing for an export that goes on, or that is complete. */
  readonly badge?: readonly [label: string, tone: Tone];
  readonly note?: string;
  /** Why it failed, or what went wrong on the way. */
  readonly problems: readonly string[];
}

const STAGE = /^Package assembly failed: /;

const STATES: Readonly<Record<string, ExportRun["state"]>> = {
  running: "running",
  completed: "done",
  failed: "failed",
  cancelled: "stopped",
};

/** How an export ended, wherever it is told: in a notice, in its row and among the tasks. */
export function describeExportEnd({ state, problems = [], ...end }: ExportEnd): DescribedExportEnd {
  const told = { problems: problems.map((problem) => inPlainWords(problem.replace(STAGE, ""))) };
  if (state === "failed") return { ...told, badge: ["Failed", "danger"] };
  if (state === "stopped") return { badge: ["Cancelled", "neutral"], problems: [] };
  if (state === "interrupted") {
    const note = "Kestrune was closed before it was done.";
    return { badge: ["Interrupted", "warning"], note, problems: [] };
  }
  const note = describeMissing(end);
  return note ? { ...told, badge: ["Incomplete", "warning"], note } : told;
}

/** In a few words, for those who don't look at the export itself. Empty when there is nothing to say. */
export function tellExportEnd(end: ExportEnd): string {
  const { badge, note, problems } = describeExportEnd(end);
  return badge ? [note, problems[0]].filter(Boolean).join(" ") : "";
}

export function toExportEnd({ status, reason, shortfall }: UiOperation): ExportEnd {
  return { ...shortfall, state: reason ?? STATES[status] ?? "failed" };
}
