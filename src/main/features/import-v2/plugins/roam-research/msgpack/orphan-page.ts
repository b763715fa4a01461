/*
 * Builds the row of a made-up page that can hold blocks without a page. All of it is fixed but for
 * the number of children.
 */
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { OutlineShapes } from "../../../shared/vocabulary/shapes.ts";
import type { DatabaseBlockRowInterface } from "./database-block-row.ts";

/**
 * Stands in the row as its uid, in `original`, and as the whole `idPath`, since nothing is above
 * this page.
 */
export const ORPHAN_ROOT_UID = "orphan-root";
/**
 * `word_count` below is written by hand for these two words and must change with them.
 */
export const ORPHAN_ROOT_TITLE = "Orphaned Blocks";

/** The page for blocks that no page has. */
export function createOrphanRootBlock(childCount: number): DatabaseBlockRowInterface {
  // A fixed time instead of the current one makes equal counts give equal rows; it agrees with the
  // zero times in `original`.
  const epoch = new Date(0);
  // `has_children` is true whatever the count, so this is for graphs with at least one such block.
  return {
    sourceUid: ORPHAN_ROOT_UID,
    content: ORPHAN_ROOT_TITLE,
    ctime: epoch,
    mtime: epoch,
    sequence: 0,
    container: null,
    structureType: "tree",
    additionalDates: {},
    metadata: {
      entity: {
        type: EntityType.Note,
        subtype: DatasourceSubtypes.Roam.page,
        properties: {
          title: ORPHAN_ROOT_TITLE,
          created_at: epoch.toISOString(),
          updated_at: epoch.toISOString(),
          has_backlinks: false,
          has_forward_links: false,
          has_media: false,
          word_count: 2,
          is_daily_note: false,
          has_children: true,
          child_count: childCount,
          variant: "orphan-container",
        },
      },
      shape: OutlineShapes.container.page(),
      propertyFlags: DEFAULT_PROPERTY_FLAGS,
      original: {
        ":block/uid": ORPHAN_ROOT_UID,
        ":node/title": ORPHAN_ROOT_TITLE,
        ":create/time": 0,
        ":edit/time": 0,
        _synthetic: true,
      },
      blockType: "rootblock",
      processed_data: { blockType: "page", datasource: "roam-research" },
      idPath: [ORPHAN_ROOT_UID],
    },
  };
}
