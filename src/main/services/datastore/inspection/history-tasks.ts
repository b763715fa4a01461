import type { EventTask, TraceTask } from "./read-event-files.ts";
import type { HistoryPageTask, HistoryTask } from "./read-history.ts";
import type { DiffPageTask } from "./read-readable-diff-page.ts";

const loadFiles = () => import("./read-event-files.ts");
const loadHistory = () => import("./read-history.ts");
const loadDiffs = () => import("./read-readable-diff-page.ts");

/** What a thread tells of a datastore's past. What that takes is loaded when somebody asks. */
export const HISTORY_TASKS = {
  listTraceEvents: async (task: TraceTask) => (await loadFiles()).listTraceEvents(task),
  readEvent: async (task: EventTask) => (await loadFiles()).readEvent(task),
  readDiffPage: async (task: DiffPageTask) => (await loadDiffs()).readReadableDiffPage(task),
  readHistory: async (task: HistoryPageTask) => (await loadHistory()).readHistory(task),
  readHistoryStats: async (task: HistoryTask) => (await loadHistory()).readHistoryStats(task),
};
