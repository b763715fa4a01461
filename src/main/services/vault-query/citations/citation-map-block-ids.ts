/*
 * Lists the block ids behind the handles, repetitions included.
 */
import type { CitationMap } from "./citation-map.ts";

export function citationMapBlockIds(citationMap: CitationMap): string[] {
  return Object.values(citationMap).map(({ blockId }) => blockId);
}
