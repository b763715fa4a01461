import type { ChangesTask } from "./read-changes.ts";
import type { FileChangesTask } from "./read-file-changes.ts";
import type { TimelineTask } from "./read-timeline.ts";

/** What a thread tells the window of a source's past. */
export const REVIEW_TASKS = {
  readTimeline: async (task: TimelineTask) => (await import("./read-timeline.ts")).readTimeline(task),
  readChanges: async (task: ChangesTask) => (await import("./read-changes.ts")).readChanges(task),
  readFileChanges: async (task: FileChangesTask) =>
    (await import("./read-file-changes.ts")).readFileChanges(task),
};
