import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import type { CitedEntry } from "../../content/links/entry-mention.tsx";

/** The sources of an answer by the handles in its text, counted in this order. */
export function listCitedEntries(
  handles: readonly string[],
  sources: HistoryMessage["sources"] = {},
): ReadonlyMap<string, CitedEntry> {
  return new Map(handles.map((handle, index) => [handle, { number: index + 1, ...sources[handle] }]));
}
