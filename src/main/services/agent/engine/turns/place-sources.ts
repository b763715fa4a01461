/*
 * Gives the sources that an answer cites the entry in which each stands and that entry's title,
 * all looked up in the vault with one call. Sources that the text doesn't cite pass through as
 * they are.
 */
import { listCitedHandles } from "../../../../../../shared/agent/citations.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { READS_EVERYTHING } from "../../../reading-scope/reading-scope.ts";
import type { CitationSidecar } from "../../../vault-query/citations/citation-sidecar.ts";
import { placeTexts } from "../../../vault-query/reading/place-texts.ts";
import { titleOf } from "../../../vault-query/shorten-content.ts";

/** The same sources, those that the answer cites with the entry from which each is, and what that is called. */
export function placeSources(
  { citationMap, ...sidecar }: CitationSidecar,
  text: string,
  vault: QueryConnection,
): CitationSidecar {
  const cited = listCitedHandles(text).flatMap((handle) => citationMap[handle] ?? []);
  // A blockId that is no whole number isn't looked up, so its source finds no place below and
  // keeps what it had.
  const ids = cited.map(({ blockId }) => Number(blockId)).filter(Number.isInteger);
  const places = placeTexts(vault, ids, READS_EVERYTHING);
  const placed = cited.flatMap((source) => {
    const place = places.get(Number(source.blockId));
    if (!place) return [];
    const { sourceHandle, title } = source;
    return [
      [sourceHandle, { ...source, documentId: place.documentId, title: titleOf(place.title) || title }],
    ];
  });
  // Spread last, so that the placed sources replace their old entries under the same handle.
  return { ...sidecar, citationMap: { ...citationMap, ...Object.fromEntries(placed) } };
}
