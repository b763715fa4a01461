/*
 * Resolves an internal address to a block: the filters for its kind are joined with the
 * datastore's, and the first hit is exchanged for a heading's block if the address names one.
 */
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { findFirst } from "../../queries/find-first.ts";
import type { ContentScope } from "../content-scope.ts";
import { findHeading } from "./find-heading.ts";
import type { InternalAddress } from "./internal-address.ts";

/** The block that a link leads to. Pages go by the text that they are called in the link. */
export async function findBlock(
  { vaultId, datastoreId }: ContentScope,
  { kind, id, heading }: InternalAddress,
  pageName = id,
): Promise<UiBlock | null> {
  // All three lists are built on each call, so Number(id) may be NaN for a page name; only the
  // list for the given kind is used.
  const targets: Readonly<Record<InternalAddress["kind"], readonly UiFilter[]>> = {
    block: [{ field: "sourceUid", operator: "eq", value: id }],
    around: [{ field: "_id", operator: "eq", value: Number(id) }],
    page: [
      { field: "isEntry", operator: "eq", value: true },
      { field: "content", operator: "eq", value: pageName },
    ],
  };
  const filters = [{ field: "datastoreId", operator: "eq", value: datastoreId }, ...targets[kind]];
  // Query functions must not resolve to undefined, so a missing block becomes null.
  const block = (await findFirst(vaultId, "blocks", filters)) ?? null;
  return block && heading !== undefined ? findHeading(vaultId, block, heading) : block;
}
