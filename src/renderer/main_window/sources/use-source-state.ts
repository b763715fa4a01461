import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { useStore } from "../bridge/store.ts";
import { runStore } from "../imports/import-runs.ts";
import { deletionStore } from "./deletions.ts";
import { describeState, type SourceState } from "./describe-state.ts";

export const useSourceState = (datastore: UiDatastore): SourceState | null =>
  describeState(datastore, useStore(deletionStore), useStore(runStore));
