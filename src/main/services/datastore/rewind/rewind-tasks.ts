import type { DatastoreLocation, PreviewTask, ProbeTask, RewindTask, WithPort } from "./rewind-task.ts";

// Everything that a rewind needs is loaded only when there is one.
const load = () => import("./run-rewind-task.ts");

/** What a thread does to take datastores back to an earlier state. */
export const REWIND_TASKS = {
  probeRewind: async (task: ProbeTask) => (await load()).probeRewind(task),
  previewRewind: async (task: PreviewTask & WithPort) => (await load()).previewForPort(task),
  rewindDatastore: async (task: RewindTask & WithPort) => (await load()).rewindForPort(task),
  reconcileRewinds: async (task: DatastoreLocation & WithPort) => (await load()).reconcileForPort(task),
};
