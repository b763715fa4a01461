/*
 * Works out the one state to show for a source from the deletions, the import runs and its stored
 * status. The first that applies wins, and what is going on now outranks what was stored.
 */
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { isActive } from "../imports/import-run.ts";
import { runStore } from "../imports/import-runs.ts";
import type { ImportRuns } from "../imports/reduce-runs.ts";
import { deletionStore } from "./deletions.ts";
import type { Deletions } from "./follow-deletion.ts";

/** What users must know about a source that isn't simply there. */
export interface SourceState {
  readonly kind: "deleting" | "half-deleted" | "importing" | "failed";
  /** "Deleting, 40%". */
  readonly label: string;
}

/** Null for a source that is as it should be. */
export const useSourceState = (datastore: UiDatastore): SourceState | null =>
  stateOf(datastore, useStore(deletionStore), useStore(runStore));

function stateOf(
  { guid, status }: UiDatastore,
  { running, queued }: Deletions,
  imports: ImportRuns,
): SourceState | null {
  // Compared with undefined because 0 is a valid percentage and gives “Deleting, 0%”.
  const percentage = running.get(guid);
  if (percentage !== undefined) return { kind: "deleting", label: `Deleting, ${percentage}%` };
  if (queued.has(guid)) return { kind: "deleting", label: "Deleting" };
  // Runs that are no longer active are passed over and leave the answer to the status.
  const run = imports.find((each) => each.datastoreGuid === guid && isActive(each));
  if (run) {
    const label = run.operation === "import" ? "Being imported" : "Being updated";
    return { kind: "importing", label };
  }
  // Reached when no deletion or active run is known, so a status of “deleting” means here that the
  // deletion stopped halfway.
  switch (status) {
    case "deleting":
      return { kind: "half-deleted", label: "Partly deleted" };
    case "pending":
      return { kind: "importing", label: "Being imported" };
    case "failed":
      return { kind: "failed", label: "Import failed" };
    default:
      return null;
  }
}
