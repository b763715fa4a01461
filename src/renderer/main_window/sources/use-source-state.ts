import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { runStore } from "../imports/import-runs.ts";
import { deletionStore } from "./deletions.ts";
import { describeState, type SourceState } from "./describe-state.ts";
import { goingBackStore } from "./history/going-back.ts";

const GOING_BACK: SourceState = { kind: "going-back", label: "Going back" };

export function useSourceState(datastore: UiDatastore): SourceState | null {
  const isGoingBack = useStore(goingBackStore).has(datastore.guid);
  const state = describeState(datastore, useStore(deletionStore), useStore(runStore));
  return isGoingBack ? GOING_BACK : state;
}
