import type { CitedBlock, HistoryMessage } from "./agent-threads.ts";

/** What stands behind a citation such as "[S2]". */
export interface CitedEntry {
  /** A reader counts the sources from the first one that is cited. */
  readonly number: number;
  /** Unknown while the text is still being written. */
  readonly blockId?: string;
  /** The entry that has the block. Older answers don't know it. */
  readonly documentId?: number;
  readonly title?: string;
}

/** The sources of an answer by the handles in its text, counted in this order. What is no source of it is left out. */
export function listCitedEntries(
  handles: readonly string[],
  sources: HistoryMessage["sources"],
): ReadonlyMap<string, CitedEntry> {
  const known = sources ? handles.filter((handle) => Object.hasOwn(sources, handle)) : handles;
  return new Map(known.map((handle, index) => [handle, { number: index + 1, ...sources?.[handle] }]));
}

/** What several places of one entry have in common. Older answers know only what it is called. */
export const entryOf = ({ documentId, title, blockId }: Partial<CitedBlock>) =>
  documentId ?? title ?? blockId;
