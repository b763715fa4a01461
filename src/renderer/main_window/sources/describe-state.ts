import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { datastoreGuidOf, isActive } from "../imports/import-run.ts";
import type { ImportRuns } from "../imports/reduce-runs.ts";
import type { Deletions } from "./follow-deletion.ts";

/** What users must know about a source that isn't simply there. */
export interface SourceState {
  readonly kind: "deleting" | "half-deleted" | "importing" | "going-back" | "incomplete";
  /** "Deleting, 40%". */
  readonly label: string;
}

const runsBySource = new WeakMap<ImportRuns, ReadonlyMap<string, ImportRuns>>();

/** Of thousands of imports, thousands of sources look for their own with each news. */
function runsOf(guid: string, imports: ImportRuns): ImportRuns {
  const known = runsBySource.get(imports) ?? Map.groupBy(imports, datastoreGuidOf);
  runsBySource.set(imports, known);
  return known.get(guid) ?? [];
}

/** Null for a source that is as it should be. */
export function describeState(
  { guid, status }: Pick<UiDatastore, "guid" | "status">,
  { running, done, queued }: Deletions,
  imports: ImportRuns,
): SourceState | null {
  const percentage = running.get(guid);
  if (percentage !== undefined) return { kind: "deleting", label: `Deleting, ${percentage}%` };
  if (queued.has(guid) || (status === "deleting" && done.has(guid)))
    return { kind: "deleting", label: "Deleting" };
  const runs = runsOf(guid, imports);
  const active = runs.find(isActive);
  if (active) {
    const isInLine = active.state === "waiting" && active.queuePosition !== undefined;
    const deed = active.operation === "import" ? "imported" : "updated";
    return { kind: "importing", label: isInLine ? `Waiting to be ${deed}` : `Being ${deed}` };
  }
  if (status === "deleting") return { kind: "half-deleted", label: "Partly deleted" };
  // The news of its end comes before the row that says the same.
  if (runs[0]?.state === "completed") return null;
  // What a failed or cancelled first import has brought is taken out again.
  const isUndone = runs[0]?.state === "failed" || runs[0]?.state === "cancelled";
  if (status === "pending" && isUndone) return { kind: "deleting", label: "Being removed" };
  // A first import ends by making its source active. Nothing works on this one any more.
  if (status === "pending" || status === "failed") return { kind: "incomplete", label: "Not complete" };
  return null;
}
