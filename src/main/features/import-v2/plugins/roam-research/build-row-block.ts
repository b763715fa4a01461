/*
 * Turns one table row into a block through the `createBlock` that the caller hands in. Whether the
 * row is a page is settled once, by its empty parent, and that answer picks the content, the
 * structure type, the boundary flag and the labels in the metadata.
 */
import type { AbstractBasePlugin } from "../../framework/abstract-base-plugin.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { RoamTableRow } from "./edn/build-roam-csv-from-edn.ts";
import { isPageRow } from "./edn/roam-csv-table.ts";
import { buildRoamRowEntityInfo } from "./entities/build-roam-row-entity-info.ts";
import type { RoamText } from "./entities/roam-text.ts";

/** Makes the block of a page or block in the table. */
export function buildRowBlock(
  { row, times, childCount }: RoamTableRow,
  text: RoamText,
  createBlock: AbstractBasePlugin["createBlock"],
): PluginBlockOutput {
  const { uid, title, string, parent, order } = row;
  const isPage = isPageRow(row);
  // An absent time becomes NaN and so an invalid `Date`. `ctime` is passed on even then, while an
  // invalid `mtime` gives way to `ctime`.
  const ctime = new Date(times.createTime ?? Number.NaN);
  const mtime = new Date(times.editTime ?? Number.NaN);
  // A page with an empty title falls back to `string`. An empty order parses to NaN and ends as 0.
  return createBlock(uid, (isPage && title) || string, {
    ctime,
    mtime: Number.isNaN(mtime.getTime()) ? ctime : mtime,
    structure_type: isPage ? "sequence" : "tree",
    is_boundary: isPage,
    container: parent || null,
    sequence: Number.parseInt(order, 10) || 0,
    metadata: {
      ...buildRoamRowEntityInfo(row, isPage, text),
      original: row,
      processed_data: {
        blockType: isPage ? "page" : "block",
        hasChildren: childCount > 0,
        childCount,
        isPage,
      },
      display_metadata: { shouldDisplay: true, blockType: isPage ? "roam-page" : "roam-block" },
    },
  });
}
