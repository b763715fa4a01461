/*
 * Gives whole datastores as single entries without reading any block. Those that are unknown or
 * being deleted are missing, and hidden ones are denied.
 */
import type { ExportSelector } from "../../../../../shared/exports/export-selector.ts";
import type { SelectionView, SelectorAnswer, SourceEntry } from "./source-entry.ts";

/** One entry for each source: nobody lists the millions of blocks that they can hold. */
export function resolveWholeSources(
  { vault, hiddenDatastores }: SelectionView,
  { datastoreIds }: Extract<ExportSelector, { readonly type: "whole-sources" }>,
): SelectorAnswer {
  // `IS NOT` also keeps rows whose status is null, which `<>` would drop.
  const sql = "SELECT _id AS id FROM datastore WHERE status IS NOT 'deleting' ORDER BY _id";
  const known = vault.all<{ id: number }>(sql).map(({ id }) => id);
  // Without a list all known datastores are taken, while an empty list yields no entries.
  const entries = (datastoreIds ?? known).map((datastoreId): SourceEntry => {
    const source = { sourceId: `datastore:${datastoreId}`, kind: "datastore-root", datastoreId } as const;
    if (!known.includes(datastoreId)) return { ...source, status: "missing", reason: "datastore not found" };
    return hiddenDatastores.has(datastoreId)
      ? { ...source, status: "denied", reason: "outside-effective-authority" }
      : { ...source, status: "included" };
  });
  return { entries };
}
