/*
 * Builds the three top blocks under which all items of an archive are placed. Their ids are
 * constants, so item blocks can name their container without having seen the root block.
 */
import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { extractRootEntity, PLATFORM, type PstCategory } from "./pst-entities.ts";

/** Every datastore of an archive has the same three at its top, whatever the archive holds. */
export const ROOT_IDS: Readonly<Record<PstCategory, string>> = {
  emails: "pst:root:emails",
  calendar: "pst:root:calendar",
  contacts: "pst:root:contacts",
};

export function buildRootBlock(
  category: PstCategory,
  childCount: number,
  sequence: number,
): PluginBlockOutput {
  // The times are fixed at the epoch, so they don't change from one import to the next; only
  // sequence and childCount depend on the caller.
  return {
    source_uid: ROOT_IDS[category],
    content: category,
    container: null,
    sequence,
    ctime: new Date(0),
    mtime: new Date(0),
    structure_type: "set",
    is_boundary: true,
    is_entry: false,
    metadata: {
      ...extractRootEntity(category),
      original: { category },
      processed_data: { blockType: "root", datasource: PLATFORM, category, childCount },
    },
  };
}
