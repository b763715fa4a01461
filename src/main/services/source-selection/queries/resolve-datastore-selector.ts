/*
 * Resolves a datastore selector in one of two ways: by the roots that it names, or by the blocks
 * of the whole datastore up to a fixed number. A datastore cut at that number is answered with a
 * warning that tells how many blocks there are.
 */
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";
import { findBlocksOfDatastore } from "./find-picked-blocks.ts";
import { partPickedBlocks, resolvePickedBlocks, toBlockEntries } from "./resolve-picked-blocks.ts";
import type { SelectionView, SelectorAnswer } from "./source-entry.ts";

const MAX_BLOCKS = 10_000;

export function resolveDatastoreSelector(
  view: SelectionView,
  { datastoreId, roots, expansion }: Extract<SourceSelector, { readonly type: "datastore" }>,
): SelectorAnswer {
  const kind = "datastore-root";
  // An empty list of roots counts as none, and so asks for the whole datastore.
  if (roots?.length) {
    const missingPrefix = `missing:datastore:${datastoreId}:block`;
    const picked = { ...partPickedBlocks(roots), kind, expansion, missingPrefix } as const;
    return { entries: resolvePickedBlocks(view, picked) };
  }
  const sourceId = `datastore:${datastoreId}`;
  // `Number("")` is 0, so without the trim a blank id would pass for datastore 0.
  const id = datastoreId.trim() ? Number(datastoreId) : Number.NaN;
  if (!Number.isFinite(id)) {
    const reason = "datastore selector requires numeric datastore id";
    return { entries: [{ sourceId, kind, status: "disabled", datastoreId, reason }] };
  }
  const entries = toBlockEntries(view, findBlocksOfDatastore(view.vault, id, MAX_BLOCKS), kind);
  // Counting is put off until the limit is reached. Exactly 10,000 blocks are counted too, but
  // then the numbers agree and no warning follows.
  const count = entries.length < MAX_BLOCKS ? entries.length : countBlocks(view, id);
  if (count === entries.length) return { entries };
  const message = `Only the first ${entries.length} of ${count} blocks of the datastore were taken.`;
  return { entries, warning: { code: "datastore-truncated", message, sourceId } };
}

function countBlocks({ vault }: SelectionView, datastoreId: number): number {
  const sql = "SELECT count(*) AS count FROM block WHERE datastore = ?";
  return vault.get<{ count: number }>(sql, datastoreId)!.count;
}
