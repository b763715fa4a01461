import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Store } from "../bridge/store.ts";

/** What the user is asked about sources, wherever they chose it. */
export type SourceQuestion = { readonly datastores: readonly UiDatastore[] } & (
  | { readonly kind: "rename" | "repair" | "delete" }
  | { readonly kind: "go-back"; readonly past: PastState }
);

/** How a source was after one of its events. */
export interface PastState {
  readonly sequence: number;
  /** When it arose, if that is known. */
  readonly ctime: number | null;
  /** Schedules that were paused when the source left this state. They go on once it is back. */
  readonly pausedTaskIds?: readonly string[];
}

export const sourceQuestion = new Store<SourceQuestion | null>(null);

export const askToRename = (datastore: UiDatastore): void =>
  sourceQuestion.set({ kind: "rename", datastores: [datastore] });

export const askToDelete = (datastores: readonly UiDatastore[]): void =>
  sourceQuestion.set({ kind: "delete", datastores });

export const askToGoBack = (datastore: UiDatastore, past: PastState): void =>
  sourceQuestion.set({ kind: "go-back", datastores: [datastore], past });

export const askToRepair = (datastore: UiDatastore): void =>
  sourceQuestion.set({ kind: "repair", datastores: [datastore] });
