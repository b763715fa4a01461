/*
 * Puts the number and kind of a source's entries into words, and finds one word for the entries of
 * several sources. The nouns come from the kind of each source; entries that don't fit its noun
 * are counted apart or turn the whole into plain "entries".
 */
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { EntryCount } from "../../../../shared/datasources/entries-apart.ts";
import { countOf } from "../formats/numbers.ts";
import { ANY_ENTRY, type DatasourceKind, kindOf, nameEntries } from "./datasource-kinds.ts";

/** By the `_id` of each source. */
export type EntryCounts = ReadonlyMap<number, EntryCount>;

/** "94 conversations", "14 messages and 2 other entries". */
export function describeEntries(
  { datasourceName }: Pick<UiDatastore, "datasourceName">,
  { all, others }: EntryCount,
): string {
  const [one, many] = kindOf(datasourceName).entry;
  // Must come before the next check: with 0 entries both would hold, and the answer should be "0
  // conversations", not "0 entries".
  if (others === 0) return countOf(all, one, many);
  if (others === all) return countOf(all, ...ANY_ENTRY);
  return `${countOf(all - others, one, many)} and ${countOf(others, "other entry", "other entries")}`;
}

/** What the entries of several sources are called together. */
export function nameAllEntries(
  datastores: readonly Pick<UiDatastore, "_id" | "datasourceName">[],
  counts: EntryCounts | undefined,
): DatasourceKind["entry"] {
  // A source without a count, or counts not loaded yet, is taken to have no other entries.
  const hasOthers = datastores.some(({ _id }) => counts?.get(_id)?.others);
  return hasOthers ? ANY_ENTRY : nameEntries(datastores.map(({ datasourceName }) => datasourceName));
}
