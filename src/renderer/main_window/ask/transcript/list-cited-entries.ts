import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import type { CitedEntry } from "../../content/links/entry-mention.tsx";
import { listCitedHandles } from "../markdown/citations.ts";

/** The sources of an answer by the handles in its text, counted as a reader meets them. */
export function listCitedEntries(
  text: string,
  sources: HistoryMessage["sources"] = {},
): ReadonlyMap<string, CitedEntry> {
  return new Map(
    listCitedHandles([text]).map((handle, index) => [handle, { number: index + 1, ...sources[handle] }]),
  );
}
