/*
 * Maps task names, such as the previewPrune and pruneDatastore that SnapshotPrunes gives its
 * worker, to the functions that do the work. The two recovery tasks are imported directly, while
 * the others go through load, whose module is evaluated once and then reused.
 */
import { reconcilePendingPrunes } from "./reconcile-pending-prunes.ts";
import { reconcilePendingTailPrunes } from "./reconcile-pending-tail-prunes.ts";
import type { CopiesTask, RetentionTask, RunningTailPruneTask, TailPruneTask } from "./run-retention-task.ts";

// What is needed to prune is loaded only when somebody does.
const load = () => import("./run-retention-task.ts");

/** What a thread does to make datastores smaller. */
export const RETENTION_TASKS = {
  // The wrappers pass on the folder alone, so the recovery runs with its default deps and no
  // further argument can replace them.
  reconcilePendingPrunes: (datastoreDir: string) => reconcilePendingPrunes(datastoreDir),
  reconcilePendingTailPrunes: (datastoreDir: string) => reconcilePendingTailPrunes(datastoreDir),
  locateCountingCopies: async (task: CopiesTask) => (await load()).locateCountingCopies(task),
  listUnrepairableFiles: async (task: CopiesTask) => (await load()).listUnrepairableFiles(task),
  previewPrune: async (task: RetentionTask) => (await load()).previewPrune(task),
  pruneDatastore: async (task: RetentionTask & { readonly signal: SharedArrayBuffer }) =>
    (await load()).pruneDatastore(task),
  reportReclaim: async (task: RetentionTask) => (await load()).reportReclaim(task),
  previewTailPrune: async (task: TailPruneTask) => (await load()).previewTailPrune(task),
  pruneTail: async (task: RunningTailPruneTask) => (await load()).pruneTail(task),
};
