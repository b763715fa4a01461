/*
 * Turns the block ids kept with questions into entries with their present titles, in the order
 * given. Hidden blocks are taken out before any title is read.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { ReadingScope } from "../../../reading-scope/reading-scope.ts";
import { findHiddenBlocks } from "../../../reading-scope/visible-blocks.ts";
import { placeTexts } from "../../../vault-query/reading/place-texts.ts";
import { titleOf } from "../../../vault-query/shorten-content.ts";

export interface AttachedEntry {
  readonly id: number;
  readonly title: string;
}

/** How the entries of questions are called today. Those that the reader may not know of any more aren't there. */
export function nameAttachedEntries(
  vault: QueryConnection,
  blockIds: readonly string[],
  reader: ReadingScope,
): AttachedEntry[] {
  // Ids arrive as text: "12" becomes 12, while "plan" becomes NaN and is dropped.
  const ids = blockIds.map(Number).filter(Number.isInteger);
  if (ids.length === 0) return [];
  const hidden = findHiddenBlocks(vault.raw, reader, ids);
  const open = ids.filter((id) => !hidden.has(id));
  const places = placeTexts(vault, open, reader);
  return open.flatMap((id) => {
    // A block without a place is skipped instead of failing the whole list.
    const place = places.get(id);
    return place ? [{ id, title: titleOf(place.title) || "Untitled" }] : [];
  });
}
