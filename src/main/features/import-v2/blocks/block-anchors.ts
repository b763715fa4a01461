import { recordEffect, type WriteContext } from "./write-context.ts";

/** Deeper nesting is taken for corruption. */
export const MAX_HIERARCHY_DEPTH = 1000;

/** What ties a block to its ancestors beside its `container`. */
export interface BlockAnchors {
  readonly root_id: number | null;
  readonly id_path: string;
}

export function recordAnchorChange(
  context: Pick<WriteContext, "journal">,
  block: { readonly _id: number; readonly source_uid: string },
  before: BlockAnchors,
  after: BlockAnchors,
): void {
  const state = (anchors: BlockAnchors, value: "oldValue" | "newValue") => ({
    id: block._id,
    source_uid: block.source_uid,
    changes: [
      { property: "root_id", [value]: anchors.root_id },
      { property: "id_path", [value]: anchors.id_path },
    ],
  });
  recordEffect(context, {
    effectType: "block_update",
    targetId: block.source_uid,
    previousState: state(before, "oldValue"),
    newState: state(after, "newValue"),
  });
}
