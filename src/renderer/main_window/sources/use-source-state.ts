import { useSyncExternalStore } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { runStore } from "../imports/import-runs.ts";
import { deletionStore } from "./deletions.ts";
import { describeState, type SourceState } from "./describe-state.ts";
import { goingBackStore } from "./history/going-back.ts";

const GOING_BACK: SourceState = { kind: "going-back", label: "Going back" };

export function useSourceState(datastore: UiDatastore): SourceState | null {
  const isGoingBack = useStore(goingBackStore).has(datastore.guid);
  const deletions = useStore(deletionStore);
  // As text, which stays the same while the news of an import concerns other sources: there can be thousands.
  const state = useSyncExternalStore(runStore.subscribe, () =>
    JSON.stringify(describeState(datastore, deletions, runStore.value)),
  );
  return isGoingBack ? GOING_BACK : (JSON.parse(state) as SourceState | null);
}
