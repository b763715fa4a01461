import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { hrefTo } from "../routing/route.ts";

/** The link to a datastore, read from its beginning. */
export const placeOfDatastore = (datastoreId: number): string => hrefTo(`/browse/${datastoreId}`);

/** The link to what is to be known about a datastore, with its history. */
export const placeOfAbout = (datastoreId: number | string): string =>
  hrefTo(`/browse/${datastoreId}`, { view: "about" });

/** The link to a block in the document that it belongs to, which marks there what was searched for. */
export function placeOfBlock(
  { _id, rootId, datastoreId }: Pick<UiBlock, "_id" | "rootId" | "datastoreId">,
  search?: string,
): string {
  const isRoot = rootId === null || rootId === _id;
  return hrefTo(`/browse/${datastoreId}/${rootId ?? _id}`, { at: isRoot ? undefined : _id, q: search });
}
